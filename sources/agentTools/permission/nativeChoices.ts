/** Validates the answers that a native agent runtime offers. One bad entry refuses them all. */
import { asRecord, isBoundedText, isRecord, lookUp, ownValue } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";

const MAX_CHOICES = 32;
const MAX_TEXT_LENGTH = 512;

const DEFAULT_LABELS: Readonly<Record<string, string>> = {
  accept: "Allow once",
  decline: "Deny",
  cancel: "Cancel turn",
};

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
  return readings.size === actions.length ? choices : [];
}

function readChoice(decision: unknown, labels: object): NativeApprovalChoice | null {
  if (!isBoundedText(decision, MAX_TEXT_LENGTH)) return null;
  const kind = kindOf(decision);
  const label = Object.hasOwn(labels, decision)
    ? ownValue(labels, decision)
    : lookUp(DEFAULT_LABELS, decision);
  if (!kind || !isBoundedText(label, MAX_TEXT_LENGTH) || label.trim() === "") return null;
  return { decision, kind, label: label.trim() };
}

function kindOf(decision: string): NativeApprovalChoice["kind"] | null {
  if (/^accept(?:$|:.)/s.test(decision)) return "accept";
  if (/^decline(?:$|:.)/s.test(decision)) return "decline";
  return decision === "cancel" ? "cancel" : null;
}
