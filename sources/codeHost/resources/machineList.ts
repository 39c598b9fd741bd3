/*
 * Answers machine listings from the store and asks the server only when the store holds no loaded
 * list for the current owner. A refresh fetches the rows, decrypts them and hands them to the
 * shared loading helper, which publishes them. Without server persistence a refresh does nothing,
 * and the store's records are listed as they are.
 */
import type { MachineListOperations } from "@zanvo/zoda/host/hostGroups";
import { machineRuntimeIsOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import { normalizeMachineRuntimeState } from "@zanvo/zoda/records/machineRuntimeState";
import { type HostContext, isCurrentOwner } from "../hostContext";
import { readRequiredArrayPayload } from "../syncClient/wireValues";
import {
  type MachineRecordDecryptorFactory,
  normalizeMachine,
  toMachineSummary,
} from "./machineRecords";
import { loadResource, sharePerOwner } from "./resourceRefresh";

export function createMachineList(
  context: HostContext,
  getDecryptor: MachineRecordDecryptorFactory,
): MachineListOperations {
  const { store, api, serverPersistence } = context;

  const refreshServerMachines = sharePerOwner(context, () =>
    loadResource(context, "machines", async (signal) => {
      const list = await api.fetchJson("/v1/machines", { signal });
      const rows = readRequiredArrayPayload(list, "machines");
      // Failing to get the decryptor rejects the whole load, so no undecrypted machines are
      // published as a finished list.
      const decrypt = await getDecryptor();
      return {
        resource: "machines",
        rows: await Promise.all(rows.map((row) => normalizeMachine(row, decrypt))),
      };
    }),
  );

  async function refreshMachines(): Promise<void> {
    if (serverPersistence) await refreshServerMachines();
  }

  // A refresh under way still counts as loaded, so listing does not wait for it. The owner
  // comparison keeps a list from the previous account from being reused.
  function isLoadedForCurrentOwner(): boolean {
    const { status, ownerScope } = store.getSnapshot().resourceStates.machines;
    return (
      (status === "ready" || status === "refreshing") &&
      ownerScope !== undefined &&
      isCurrentOwner(context, ownerScope)
    );
  }

  return {
    async listMachines() {
      if (!isLoadedForCurrentOwner()) await refreshMachines();
      return [...store.getSnapshot().machines.values()].map(toMachineSummary);
    },
    isMachineOnline: (machine) =>
      machineRuntimeIsOnline(normalizeMachineRuntimeState(machine.runtimeState)),
    refreshMachines,
  };
}
