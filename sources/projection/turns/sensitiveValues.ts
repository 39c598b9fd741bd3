/**
 * Finds secret-looking values in a text, so that previews and notifications can hide them.
 *
 * The text is hostile and may be megabytes long, so every scan here is linear. Two idioms serve that:
 * `x{20}x*` in place of `x{20,}`, which would grow the backtracking stack with each character, and a
 * last alternative without captures that consumes a failed stretch instead of retrying inside it.
 */

export type SensitiveValueKind =
  | "gitlab-token"
  | "github-token"
  | "api-key"
  | "cloud-credential"
  | "bearer-token"
  | "private-key"
  | "assigned-secret";

export interface SensitiveValueMatch {
  readonly kind: SensitiveValueKind;
  readonly start: number;
  /** Exclusive. */
  readonly end: number;
  readonly suggestedName: string;
  readonly confidence: "high" | "low";
}

export interface EnvironmentAssignment {
  readonly name: string;
  /** The value's span, without its quotes. */
  readonly valueStart: number;
  readonly valueEnd: number;
  readonly secret: boolean;
}

/** A block without its END line is still being streamed, and counts to the end of the text. */
const PRIVATE_KEY_BLOCK =
  /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----[\s\S]*?(?:-----END (?:RSA |EC |OPENSSH )?PRIVATE KEY-----|$)/g;

const KNOWN_SHAPES: readonly (readonly [SensitiveValueKind, string, RegExp])[] = [
  ["gitlab-token", "GITLAB_TOKEN", /\bglpat-[\w-]{20}[\w-]*\b/g],
  ["github-token", "GITHUB_TOKEN", /\bgh[pousr]_[A-Za-z0-9]{30}[A-Za-z0-9]*\b/g],
  ["github-token", "GITHUB_TOKEN", /\bgithub_pat_\w{40}\w*\b/g],
  ["api-key", "API_KEY", /\bsk-[\w-]{20}[\w-]*\b/g],
  ["cloud-credential", "AWS_ACCESS_KEY_ID", /\bAKIA[A-Z0-9]{16}\b/g],
  ["bearer-token", "SLACK_TOKEN", /\bxox[baprs]-[A-Za-z0-9-]{20}[A-Za-z0-9-]*\b/g],
  ["private-key", "PRIVATE_KEY", PRIVATE_KEY_BLOCK],
];

/** Of the same line: the next one may hold another assignment. */
const BLANKS = String.raw`[^\S\r\n]*`;
/** A quote behind a backslash belongs to the value. Without a limit, backslashes could fill the stack. */
const QUOTED = ['"', "'"].map(
  (quote) => String.raw`${quote}([^${quote}\\\r\n]*(?:\\.[^${quote}\\\r\n]*){0,99})${quote}`,
);
const ASSIGNMENT = new RegExp(
  String.raw`(?:^|[\r\n])\s*(?:export\s+)?([A-Za-z_]\w*)${BLANKS}=${BLANKS}(?:${QUOTED.join("|")}|(\S+))|[\r\n]\s*`,
  "g",
);
const SECRET_WORDS =
  "password|passwd|secret|token|credential|api[_-]?key|private[_-]?key|access[_-]?key|pat";
const SECRET_NAME = new RegExp(`(?:${SECRET_WORDS})$`, "i");
/** Anywhere in a line, as in JSON, YAML, a query, or an option or a variable of a command. */
const SECRET_FIELD = new RegExp(
  String.raw`(?<![\w$])(\w*(?:${SECRET_WORDS}))(=|["']?${BLANKS}[:=]${BLANKS})["']?([^\s"'\`,;:|<>(){}[\]]+)`,
  "gi",
);
const URL_PASSWORD = /:\/\/[^\s:@/?#]*:([^\s@/]+)@/g;
const LETTER_BESIDE_DIGIT = /(?<=[a-z])\d|(?<=\d)[a-z]/gi;
const VARIABLE_REFERENCE = /^\$\{[A-Za-z_]\w*\}$/;
const BEARER_TOKEN = /\bBearer\s+([\w.~+/-]{20}[\w.~+/-]*=*)/gi;
const WEB_TOKEN = /\b(eyJ[\w-]{8}[\w-]*\.[\w-]{8}[\w-]*\.[\w-]{8}[\w-]*)\b|\beyJ[\w-]*/g;
const LONG_TOKEN = /\b([\w-]{48}[\w-]*)\b/g;
const TOKEN_SHAPES = [
  ["JWT_TOKEN", WEB_TOKEN],
  ["POTENTIAL_SECRET", LONG_TOKEN],
] as const;

const MIN_ASSIGNED_SECRET_LENGTH = 8;
const MIN_DISTINCT_CHARACTERS = 6;

/** Known token shapes, private keys, secret-named assignments and fields, and bearer tokens. */
export function detectSensitiveValues(text: string): SensitiveValueMatch[] {
  return [...scanCertainValues(text, new Coverage(text.length))].sort(byPosition);
}

/** Token-shaped strings of no known vendor; what `detectSensitiveValues` finds is left out. */
export function detectPotentialSensitiveValues(text: string): SensitiveValueMatch[] {
  const matches: SensitiveValueMatch[] = [];
  for (const match of scanAllValues(text)) if (match.confidence === "low") matches.push(match);
  return matches.sort(byPosition);
}

/** Whether either detector finds anything. It stops at the first finding. */
export function containsSensitiveValue(text: string): boolean {
  return !scanAllValues(text).next().done;
}

export function detectEnvironmentAssignments(text: string): EnvironmentAssignment[] {
  return [...scanAssignments(text)];
}

function* scanAssignments(text: string): Generator<EnvironmentAssignment> {
  for (const match of text.matchAll(ASSIGNMENT)) {
    const [whole, name, ...values] = match;
    const value = values.find((each) => each !== undefined);
    if (name === undefined || value === undefined) continue;
    const valueStart = match.index + whole.lastIndexOf(value);
    const valueEnd = valueStart + value.length;
    yield { name, valueStart, valueEnd, secret: SECRET_NAME.test(name) };
  }
}

/** Overlapping matches become one placeholder, named after the first of them. */
export function replaceSensitiveValues(
  text: string,
  matches: readonly SensitiveValueMatch[],
  names: readonly (string | null | undefined)[],
): string {
  if (names.length !== matches.length) {
    throw new Error("Every sensitive value needs a replacement name.");
  }
  const named = matches.map((match, index) => ({
    ...match,
    name: normalizeSensitiveName(names[index] ?? match.suggestedName, match.suggestedName),
  }));
  let replaced = "";
  let cursor = 0;
  for (const { start, end, name } of named.sort(byPosition)) {
    if (start >= cursor) replaced += `${text.slice(cursor, start)}\${${name}}`;
    cursor = Math.max(cursor, end);
  }
  return replaced + text.slice(cursor);
}

export function sensitiveValueAt(text: string, match: SensitiveValueMatch): string {
  return text.slice(match.start, match.end);
}

export function normalizeSensitiveName(name: string, fallback = "SECRET"): string {
  const normalized = name
    .replace(/\W+/g, "_")
    .replace(/^_+|(?<!_)_+$/g, "")
    .toUpperCase();
  if (normalized === "") return fallback;
  return /^\d/.test(normalized) ? `SECRET_${normalized}` : normalized;
}

/** Marks the characters that matches cover, so an overlap test costs only the span's length. */
class Coverage {
  private covered: Uint8Array | undefined;

  constructor(private readonly textLength: number) {}

  mark(start: number, end: number): void {
    this.covered ??= new Uint8Array(this.textLength);
    this.covered.fill(1, start, end);
  }

  /** Marks the span, unless it overlaps an earlier one. */
  claim(start: number, end: number): boolean {
    for (let index = start; index < end; index += 1) if (this.covered?.[index]) return false;
    this.mark(start, end);
    return true;
  }
}

function* scanCertainValues(text: string, coverage: Coverage): Generator<SensitiveValueMatch> {
  for (const [kind, suggestedName, pattern] of KNOWN_SHAPES) {
    for (const { 0: token, index } of text.matchAll(pattern)) {
      coverage.mark(index, index + token.length);
      yield certainMatch(kind, index, index + token.length, suggestedName);
    }
  }
  for (const { name, valueStart: start, valueEnd: end, secret } of scanAssignments(text)) {
    if (!secret || end - start < MIN_ASSIGNED_SECRET_LENGTH) continue;
    if (VARIABLE_REFERENCE.test(text.slice(start, end)) || !coverage.claim(start, end)) continue;
    yield certainMatch("assigned-secret", start, end, normalizeSensitiveName(name));
  }
  for (const { name, start, end } of scanFields(text)) {
    if (!coverage.claim(start, end)) continue;
    yield certainMatch("assigned-secret", start, end, normalizeSensitiveName(name));
  }
  for (const { 0: whole, 1: token = "", index } of text.matchAll(BEARER_TOKEN)) {
    const end = index + whole.length;
    const start = end - token.length;
    if (coverage.claim(start, end)) yield certainMatch("bearer-token", start, end, "BEARER_TOKEN");
  }
}

/** Code and prose have types, names, dates and references in these places, so the value must look random. */
function* scanFields(text: string): Generator<{ name: string; start: number; end: number }> {
  for (const match of text.matchAll(SECRET_FIELD)) {
    const [whole, name = "", sign, value = ""] = match;
    const end = match.index + whole.length;
    // People choose passwords, which may end with a year. Keys and tokens are random.
    const isChosen = sign === "=" && /passw/i.test(name);
    if (isMixed(value, isChosen ? 1 : 3)) yield { name, start: end - value.length, end };
  }
  for (const { 0: whole, 1: value = "", index } of text.matchAll(URL_PASSWORD)) {
    const end = index + whole.length - 1;
    if (isMixed(value, 1)) yield { name: "PASSWORD", start: end - value.length, end };
  }
}

function isMixed(value: string, leastChanges: number): boolean {
  if (value.length < MIN_ASSIGNED_SECRET_LENGTH || value.startsWith("$")) return false;
  return (value.match(LETTER_BESIDE_DIGIT)?.length ?? 0) >= leastChanges;
}

function* scanAllValues(text: string): Generator<SensitiveValueMatch> {
  const coverage = new Coverage(text.length);
  yield* scanCertainValues(text, coverage);
  for (const [suggestedName, pattern] of TOKEN_SHAPES) {
    for (const { 1: token, index: start } of text.matchAll(pattern)) {
      if (token === undefined || !isVaried(token)) continue;
      if (pattern === LONG_TOKEN && isIdentifierShaped(token)) continue;
      const end = start + token.length;
      if (coverage.claim(start, end)) {
        yield { kind: "api-key", start, end, suggestedName, confidence: "low" };
      }
    }
  }
}

function certainMatch(
  kind: SensitiveValueKind,
  start: number,
  end: number,
  suggestedName: string,
): SensitiveValueMatch {
  return { kind, start, end, suggestedName, confidence: "high" };
}

function byPosition(left: SensitiveValueMatch, right: SensitiveValueMatch): number {
  return left.start - right.start || right.end - left.end;
}

function isVaried(token: string): boolean {
  const seen = new Set<string>();
  for (const character of token) {
    if (seen.add(character).size >= MIN_DISTINCT_CHARACTERS) return true;
  }
  return false;
}

/** A digest, one long word, or a name made of short words and numbers. */
function isIdentifierShaped(token: string): boolean {
  if (/^[0-9a-f]{64}$/i.test(token)) return true;
  if (/^[A-Za-z]+$/.test(token)) return true;
  let pieces = 0;
  for (const [piece] of token.matchAll(/[^_-]+/g)) {
    if (!/^(?:[A-Za-z]{1,16}|\d{1,4})$/.test(piece)) return false;
    pieces += 1;
  }
  return pieces >= 3 && token.length / pieces <= 12;
}
