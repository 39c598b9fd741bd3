/** Says where commands run: two checkouts of a project, or two computers with it, look alike otherwise. */
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { asRecord, lookUp, textOf, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { executionEnvironmentMachineId } from "@zanvo/zoda/providers/catalog/control/executionEnvironments";
import type { Machine } from "@zanvo/zoda/records/machine";
import { deduplicatePhysicalMachines } from "@zanvo/zoda/records/physicalMachines";
import type { Session } from "@zanvo/zoda/records/session";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { sessionMachineId } from "@zanvo/zoda/sessions/sessionRecord";
import { useIsConnectionLost } from "../connectionNotice";
import { useExecutionEnvironments } from "./useExecutionEnvironments";

const SYSTEMS = { win32: "Windows", darwin: "macOS", linux: "Linux" };

/** Windows and the Linux inside it usually have the same name, and then tell their systems. */
export function machineName(machine: Machine, all: Iterable<Machine>): string {
  const name = ownName(machine);
  const system = systemOf(machine);
  const hasNamesake = [...all].some((each) => ownName(each) === name && systemOf(each) !== system);
  return hasNamesake && system ? `${name} (${system})` : name;
}

function ownName({ metadata }: Machine): string {
  return trimmedOrNull(metadata?.displayName) ?? trimmedOrNull(metadata?.host) ?? "Machine";
}

function systemOf({ metadata }: Machine): string | null {
  const platform = trimmedOrNull(metadata?.platform);
  return platform && (lookUp(SYSTEMS, platform) ?? platform);
}

/**
 * The folder in which a workspace's sessions run, or the one of the given session, which may have its own.
 * If the account has several computers, the name of theirs comes first.
 */
export function useRunningPlace(workspace: Workspace | null, session?: Session | null): string {
  const hasSeveral = useZanvoZodaStorage(
    ({ machines }) => deduplicatePhysicalMachines([...machines.values()]).length > 1,
  );
  const knownId = sessionMachineId(session) ?? workspace?.machineId;
  const isConnectionLost = useIsConnectionLost();
  const environments = useExecutionEnvironments(hasSeveral && !knownId && !isConnectionLost);
  const machineId =
    knownId ?? executionEnvironmentMachineId(environments ?? [], workspace?.executionEnvironmentId);
  const computer = useZanvoZodaStorage(({ machines }) => {
    const machine = hasSeveral && machineId ? machines.get(machineId) : undefined;
    return machine ? machineName(machine, machines.values()) : null;
  });
  const folder = textOf(asRecord(session?.metadata), "path") ?? workspace?.cwd;
  return [computer, folder].filter(Boolean).join(" · ");
}
