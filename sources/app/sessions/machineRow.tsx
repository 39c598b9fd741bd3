import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import type { Machine } from "@zanvo/zoda/records/machine";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";

export function MachineRow({ machine }: { readonly machine: Machine }): ReactElement {
  const name =
    trimmedOrNull(machine.metadata?.displayName) ?? trimmedOrNull(machine.metadata?.host);
  const offline = !isMachineOnline(machine);
  return (
    <ListRow
      leading={{ machine: { kind: "desktop", offline, status: offline ? "Offline" : "Online" } }}
      title={name ?? "Machine"}
    />
  );
}
