/** Reads the error markup that agents put into the results of failed tool calls. */

const OPEN_TAG = "<tool_use_error>";
const CLOSE_TAG = "</tool_use_error>";

/** The first of these also covers "[Request interrupted by user for tool use]". */
const CANCELLATION_PHRASES = [
  "Request interrupted",
  "User cancelled",
  "Operation cancelled",
  "Cancelled by user",
  "User aborted",
  "Operation aborted",
  "Interrupted by user",
  "The user doesn't want to proceed with this tool use. The tool use was rejected",
].map((phrase) => phrase.toLowerCase());

export interface AgentToolUseErrorReading {
  readonly isToolUseError: boolean;
  /** The enclosed text, trimmed and possibly empty; null without markup. */
  readonly errorMessage: string | null;
}

/** Searches with `indexOf`: a lazy expression takes quadratic time on many unclosed tags. */
function enclosedTexts(value: unknown): string[] {
  if (typeof value !== "string") return [];
  const texts: string[] = [];
  for (let open = value.indexOf(OPEN_TAG); open !== -1; ) {
    const close = value.indexOf(CLOSE_TAG, open);
    if (close === -1) break;
    texts.push(value.slice(open + OPEN_TAG.length, close));
    open = value.indexOf(OPEN_TAG, close);
  }
  return texts;
}

export function parseAgentToolUseError(message: unknown): AgentToolUseErrorReading {
  const [first] = enclosedTexts(message);
  return { isToolUseError: first !== undefined, errorMessage: first?.trim() ?? null };
}

export function parseAllAgentToolUseErrors(message: unknown): string[] {
  return enclosedTexts(message)
    .filter(Boolean)
    .map((text) => text.trim());
}

export function hasAgentToolUseError(message: unknown): boolean {
  return parseAgentToolUseError(message).isToolUseError;
}

/** Agents report a cancellation only in words. Any error markup counts as one. */
export function isAgentCancelError(message: unknown): boolean {
  if (typeof message !== "string") return false;
  const lowered = message.toLowerCase();
  return (
    hasAgentToolUseError(message) || CANCELLATION_PHRASES.some((phrase) => lowered.includes(phrase))
  );
}
