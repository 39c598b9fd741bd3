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
  /** A long press on such a row; in a browser also the right button and the Menu key. */
  readonly onRowSecondaryAction?: (row: Row, point: PressPoint) => void;
  readonly rowActionProps?: (row: Row, index: number) => DataTableRowActionProps;
  readonly rowTestID?: (row: Row, index: number) => string;

  /** Content that the row unfolds. */
  readonly rowDetails?: (row: Row) => ReactNode;
  /** Asked once, when the row first shows. */
  readonly rowDetailsOpen?: (row: Row) => boolean;
  readonly rowBelow?: (row: Row) => ReactNode;
  readonly rowLeading?: (row: Row, state: RowRevealState) => ReactNode;
  readonly leadingWidth?: number;
  readonly rowMenu?: (row: Row, state: RowRevealState) => ReactNode;
  readonly rowActions?: (row: Row, state: RowRevealState) => ReactNode;
  readonly actionsWidth?: number;

  /** A heading stands wherever the group changes. */
  readonly rowGroup?: (row: Row) => DataTableGroup;
  /** Beside a heading; it is given the rows up to the next one. */
  readonly groupNote?: (group: DataTableGroup, rows: readonly Row[]) => ReactNode;

  /** For the first load: while it lasts no row is shown, and open rows are forgotten. */
  readonly loading?: boolean;
  readonly emptyLabel?: string;
  readonly hideHeader?: boolean;
  readonly dense?: boolean;
  /** "page" draws the table flat on the page. */
  readonly surface?: "card" | "page";
  readonly testID?: string;
}
