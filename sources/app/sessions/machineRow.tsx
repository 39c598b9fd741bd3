import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import type { Machine } from "@zanvo/zoda/records/machine";
import { isMachineOnline } from "@zanvo/zoda/records/machineRuntimeReaders";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { machineName } from "./runningPlace";

export function MachineRow({ machine }: { readonly machine: Machine }): ReactElement {
  const offline = !isMachineOnline(machine);
  const name = useZanvoZodaStorage(({ machines }) => machineName(machine, machines.values()));
  return (
    <ListRow
      icon="device-desktop"
      quiet={offline}
      title={name}
      // The kit's machine indicator would render the status too faint to read in the dark theme.
      trailing={offline ? "Offline" : "Online"}
    />
  );
}
