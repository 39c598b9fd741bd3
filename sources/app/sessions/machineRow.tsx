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
      icon="device-desktop"
      quiet={offline}
      title={name ?? "Machine"}
      // The kit's machine indicator would render the status too faint to read in the dark theme.
      trailing={offline ? "Offline" : "Online"}
    />
  );
}
