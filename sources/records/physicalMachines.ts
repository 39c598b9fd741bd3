/** One computer can have several machine records, for example after it was paired again. */
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import type { Machine } from "./machine";
import { machineIsOnline } from "./machineRuntimeReaders";

export function physicalMachineIdentity(machine: Pick<Machine, "id" | "metadata">): string {
  const metadata = asRecord(machine.metadata);
  const hostInstanceId = textOf(metadata, "hostInstanceId");
  if (hostInstanceId) return `host:${hostInstanceId}`;
  const signingKey = textOf(metadata, "signingPublicKey") ?? "";
  const exchangeKey = textOf(metadata, "keyExchangePublicKey") ?? "";
  return signingKey || exchangeKey ? `keys:${signingKey}:${exchangeKey}` : `id:${machine.id}`;
}

/** Keeps the best record of each computer, at the position of that computer's first record. */
export function deduplicatePhysicalMachines(machines: readonly Machine[]): Machine[] {
  const kept = new Map<string, Machine>();
  for (const machine of machines) {
    const identity = physicalMachineIdentity(machine);
    const current = kept.get(identity);
    if (!current || isPreferred(machine, current)) kept.set(identity, machine);
  }
  return [...kept.values()];
}

/** False for a machine that is reserved for a role and takes no sessions. */
export function isWorkTargetMachine(machine: Pick<Machine, "metadata">): boolean {
  return !machine.metadata?.lineRole;
}

function isPreferred(candidate: Machine, current: Machine): boolean {
  const online = machineIsOnline(candidate);
  if (online !== machineIsOnline(current)) return online;
  const later = activityTime(candidate) - activityTime(current);
  return (later || candidate.id.localeCompare(current.id)) > 0;
}

/** Another program's record may lack its times. */
function activityTime({ activeAt, updatedAt, createdAt }: Partial<Machine>): number {
  return activeAt ?? updatedAt ?? createdAt ?? 0;
}
