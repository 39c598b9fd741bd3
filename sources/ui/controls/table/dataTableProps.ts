import type { ReactNode } from "react";
import type { PressPoint } from "../menus/pressPoint";
import type { DataTableColumn } from "./columnFitting";
import type { DataTableRowActionProps } from "./dataTableRow";
import type { RowRevealState } from "./dataTableSlots";

export type DataTableGroup = string | number | null | undefined;

export interface DataTableProps<Row extends object> {
  readonly columns: readonly DataTableColumn<Row>[];
  readonly rows: readonly Row[];
  /** A row stays open while it keeps its key. */
  readonly rowKey: (row: Row, index: number) => string | number;
  /** Makes the whole row a button. */
  readonly onRowPress?: (row: Row) => void;
  /**
   * Called on a long press of a pressable row, and in a browser also on right click and the Menu
   * key.
   */
  readonly onRowSecondaryAction?: (row: Row, point: PressPoint) => void;
  readonly rowActionProps?: (row: Row, index: number) => DataTableRowActionProps;
  readonly rowTestID?: (row: Row, index: number) => string;

  /** Content shown when the row is expanded. */
  readonly rowDetails?: (row: Row) => ReactNode;
  /** Whether the row starts expanded. Used only when the row mounts. */
  readonly rowDetailsOpen?: (row: Row) => boolean;
  readonly rowBelow?: (row: Row) => ReactNode;
  readonly rowLeading?: (row: Row, state: RowRevealState) => ReactNode;
  readonly leadingWidth?: number;
  readonly rowMenu?: (row: Row, state: RowRevealState) => ReactNode;
  readonly rowActions?: (row: Row, state: RowRevealState) => ReactNode;
  readonly actionsWidth?: number;

  /** A heading is inserted wherever the group changes. */
  readonly rowGroup?: (row: Row) => DataTableGroup;
  /** A note beside a group's heading; receives the group's rows. */
  readonly groupNote?: (group: DataTableGroup, rows: readonly Row[]) => ReactNode;

  /** For the initial load: while true, no rows are shown and their expanded state is lost. */
  readonly loading?: boolean;
  readonly emptyLabel?: string;
  readonly hideHeader?: boolean;
  readonly dense?: boolean;
  /** "page" renders the table directly on the page, without a card. */
  readonly surface?: "card" | "page";
  readonly testID?: string;
}
