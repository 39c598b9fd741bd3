/** Gate ids have the form "zoda:<tool>:<n>", or "zoda:<tool>:<absolute path>:<n>" for file tools. */
import { PLAN_REVIEW_TOOL } from "../messages/sessionEnvelope";

export function isPlanGateId(id: string): boolean {
  return /^zoda:plan:/i.test(id);
}

/** Gates with one key ask for the same thing; the sequence number orders them. */
export function splitGateId(id: string): { key: string; sequence: number } {
  const suffix = /:(\d+)$/.exec(id);
  if (!suffix) return { key: id, sequence: 0 };
  return { key: id.slice(0, suffix.index), sequence: Number(suffix[1]) };
}

export function guardedToolOfGateId(id: string): string {
  const word = /^(?:zoda|code):([a-z_]+):/i.exec(id)?.[1]?.toLowerCase();
  if (word === undefined) return "tool";
  if (word === "plan") return PLAN_REVIEW_TOOL;
  return word.startsWith("znv_") ? word : `znv_${word}`;
}
