/** Validates the answers that a native agent runtime offers. One bad entry refuses them all. */
import { asRecord, isBoundedText, isRecord, lookUp, ownValue } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";

const MAX_CHOICES = 32;
const MAX_TEXT_LENGTH = 512;

const OWN_LABELS: Readonly<Record<string, string>> = {
  accept: "Allow once",
  decline: "Deny",
  cancel: "Cancel turn",
};
const OWN_WORDS = { accept: "Allow", decline: "Deny", cancel: "Cancel turn" };

export interface NativeApprovalChoice {
  /** Sent back exactly as the runtime listed it. */
  readonly decision: string;
  readonly kind: "accept" | "decline" | "cancel";
  readonly label: string;
}

export function isNativeApproval(toolInput: unknown): boolean {
  return asRecord(toolInput).nativeRuntimeApproval === true;
}

export function readNativeChoices(toolInput: unknown): NativeApprovalChoice[] {
  const { nativeApprovalActions: actions, nativeApprovalLabels: labels = {} } = asRecord(toolInput);
  if (!Array.isArray(actions) || actions.length > MAX_CHOICES || !isRecord(labels)) return [];
  if (!Object.keys(labels).every((key) => actions.includes(key))) return [];

  const choices = actions.flatMap((action) => readChoice(action, labels) ?? []);
  // Buttons that read alike could trick the user. A repeated decision repeats its label, too.
  const readings = new Set(choices.map(({ label }) => collapseWhitespace(label).toLowerCase()));
  return readings.size === actions.length ? choices.map(withOwnWord) : [];
}

function readChoice(decision: unknown, labels: object): NativeApprovalChoice | null {
  if (!isBoundedText(decision, MAX_TEXT_LENGTH)) return null;
  const kind = kindOf(decision);
  const label = Object.hasOwn(labels, decision)
    ? ownValue(labels, decision)
    : lookUp(OWN_LABELS, decision);
  if (!kind || !isBoundedText(label, MAX_TEXT_LENGTH) || label.trim() === "") return null;
  return { decision, kind, label: spellOutHidden(label.trim()) };
}

/** The supplied label alone could say the opposite of what its button does. */
function withOwnWord(choice: NativeApprovalChoice): NativeApprovalChoice {
  const { decision, kind, label } = choice;
  if (label === lookUp(OWN_LABELS, decision)) return choice;
  return { ...choice, label: `${OWN_WORDS[kind]}: ${label}` };
}

function kindOf(decision: string): NativeApprovalChoice["kind"] | null {
  if (/^accept(?:$|:.)/s.test(decision)) return "accept";
  if (/^decline(?:$|:.)/s.test(decision)) return "decline";
  return decision === "cancel" ? "cancel" : null;
}
