/** The components that the data table benchmark renders. */
import { DataTable } from "@zanvo/zoda/ui/controls/table/dataTable";
import { renderToString } from "react-dom/server";
import { Dimensions, Text, View } from "react-native";

const WINDOW = { width: 900, height: 800, scale: 1, fontScale: 1 };
// In Node the window has no size, so give it one for the columns to fit into.
(Dimensions as unknown as { set(size: object): void }).set({ window: WINDOW, screen: WINDOW });

const columns = [
  { id: "name", label: "Name" },
  { id: "owner", label: "Owner" },
  { id: "state", label: "State" },
  { id: "runs", label: "Runs", align: "end" },
  { id: "note", label: "Note" },
] as const;

const rows = Array.from({ length: 1000 }, (_, index) => ({
  name: `Nightly build ${index}`,
  owner: index % 3 === 0 ? "Ann" : "Robert",
  state: index % 5 === 0 ? "Failed" : "Done",
  runs: index * 7,
  note: "Builds the client.",
}));

export const rowCount = rows.length;

export function renderTable(): string {
  return renderToString(<DataTable columns={columns} rows={rows} rowKey={(row) => row.name} />);
}

/** The same texts in bare `View` and `Text` elements. */
export function renderPlainRows(): string {
  return renderToString(
    <View>
      {rows.map((row) => (
        <View key={row.name}>
          {columns.map(({ id }) => (
            <Text key={id}>{row[id]}</Text>
          ))}
        </View>
      ))}
    </View>,
  );
}
