import type { Machine } from "@zanvo/zoda/records/machine";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { machineName } from "./runningPlace";

export function MachineRow({ machine }: { readonly machine: Machine }): ReactElement {
  const offline = !isMachineOnline(machine);
  return (
    <ListRow
      icon="device-desktop"
      quiet={offline}
      title={machineName(machine)}
      // The kit's machine indicator would render the status too faint to read in the dark theme.
      trailing={offline ? "Offline" : "Online"}
    />
  );
}
