/** The vocabulary of the notices that the service writes into a transcript. */
import { isRecord, nullableString } from "@zanvo/zoda/lib/records";
import type { ServiceActor, ServicePresentation } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "./fieldReaders";

export function readSessionServicePresentation(value: unknown): ServicePresentation {
  return value === "milestone" || value === "warning" || value === "error" ? value : "detail";
}

export function sessionServiceMessageKind(
  presentation: ServicePresentation,
): "system" | "agent-error" | "agent-event" {
  if (presentation === "milestone") return "system";
  return presentation === "error" ? "agent-error" : "agent-event";
}

/** Older daemons repeated what the user typed during a turn as a service notice. */
export function isLegacyUserSteeringEcho(text: string): boolean {
  return /^User: \s*\S/.test(text);
}

export function readServiceActor(value: unknown): ServiceActor | null {
  if (!isRecord(value)) return null;
  const kind = nonEmptyString(value.kind);
  if (kind === null) return null;
  return { kind, id: nullableString(value.id), name: nullableString(value.name) };
}
