/*
 * Renders `DataTable` and checks it through test IDs: as a table with a header, as a list when
 * narrow, and in how rows expand, group and respond to presses. Tests choose the table's width
 * through a shared variable that the mocked element measurement reads. `renderTable` returns an
 * updater that renders the same table again with other props, which shows what state survives a
 * change.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { pass } from "@zanvo/zoda/testing/testPage";
import { Text } from "react-native";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setActiveZodaTheme, ZODA_THEME } from "../../theme/zodaTheme";
import { DataTable, type DataTableProps } from "./dataTable";
import { TableTimeCell, TableTitleCell } from "./tableCells";

interface Job {
  readonly name: string;
  readonly runs?: number | string;
  readonly state?: string;
  readonly group?: string;
}

const columns = [
  { id: "name", label: "Name" },
  { id: "runs", label: "Runs" },
  { id: "state", label: "State" },
];
/**
 * The two rows differ on purpose: a summary keeps Deploy's zero but leaves out its dash.
 */
const jobs: Job[] = [
  { name: "Build", runs: 12, state: "Running" },
  { name: "Deploy", runs: 0, state: "—" },
];

let width = 900;
beforeEach(() => {
  // The mock reads `width` on each call, so `renderTable` must assign it before it renders.
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(
    () => new DOMRect(10, 20, width, 40),
  );
});
afterEach(() => vi.restoreAllMocks());

function renderTable(props: Partial<DataTableProps<Job>> = {}, tableWidth = 900) {
  width = tableWidth;
  const table = (more: Partial<DataTableProps<Job>>) => (
    <DataTable
      columns={columns}
      rows={jobs}
      rowKey={(job) => job.name}
      rowTestID={(job) => job.name}
      testID="table"
      {...props}
      {...more}
    />
  );
  const { rerender } = render(table({}));
  // Each update starts again from the first props and adds only its own, so whatever an earlier
  // update changed is undone.
  return (more: Partial<DataTableProps<Job>>) => rerender(table(more));
}

const text = (id: string) => screen.getByTestId(id).textContent;
const has = (id: string) => screen.queryByTestId(id) !== null;

// 480 is the narrowest width that still has a header. `textContent` joins cells without a
// separator, hence the run-together words.
test.each([
  [480, "NameRunsState", "Build12Running"],
  [479, undefined, "Buildruns 12 · Running"],
])("a table %d wide", (tableWidth, header, row) => {
  renderTable({}, tableWidth);
  expect(screen.queryByTestId("table-header")?.textContent).toBe(header);
  expect(text("Build")).toBe(row);
});

test("an empty table shows its empty label and no header", () => {
  const update = renderTable({ rows: [] });
  expect([text("table-empty"), has("table-header")]).toEqual(["Nothing to show", false]);
  update({ emptyLabel: "No jobs" });
  expect(text("table-empty")).toBe("No jobs");
});

/**
 * The label of 60 characters asks for 60 * 7 + 12 = 432, while four equal columns in 500 get at
 * most 125 each. Being the rightmost secondary column, it goes first.
 */
const narrowColumns = [...columns, { id: "note", label: "x".repeat(60), render: () => "Nightly" }];

test("columns that do not fit move into the row's details", () => {
  renderTable({ columns: narrowColumns }, 500);
  expect(text("table-header")).toBe("NameRunsState");
  expect(text("Build")).not.toContain("Nightly");
  fireEvent.click(screen.getByTestId("Build-toggle"));
  expect(text("Build-details")).toBe(`${"x".repeat(60)}Nightly`);
  expect(has("Deploy-details")).toBe(false);
});

test("a row with its own press handler has no such details", () => {
  const press = vi.fn();
  renderTable({ columns: narrowColumns, onRowPress: press }, 500);
  expect([has("Build-toggle"), has("Build-chevron")]).toEqual([false, true]);
  fireEvent.click(screen.getByTestId("Build-press"));
  expect(press).toHaveBeenCalledWith(jobs[0]);
});

test("rows line up with the header, also those without details", () => {
  renderTable({
    // Gives false for Deploy, which has no details but still keeps the space of a toggle so that
    // its cells stay aligned.
    rowDetails: (job) => job.name === "Build" && <Text>{job.state}</Text>,
    rowMenu: () => null,
  });
  expect([has("Build-toggle"), has("Deploy-toggle-space")]).toEqual([true, true]);
  expect(screen.getByTestId("table-header-trailing").style.width).toBe("56px");
});

test("a list row expands to show what its summary omits, and otherwise is not pressable", () => {
  // At 400 the table is a list. Build's summary shows both its other cells, so nothing is left to
  // expand; Deploy's omits the dash, which its details then show as it is.
  renderTable({}, 400);
  expect(has("Build-press")).toBe(false);
  const deploy = screen.getByTestId("Deploy-press");
  expect([text("Deploy-summary"), deploy.getAttribute("aria-expanded")]).toEqual([
    "runs 0",
    "false",
  ]);
  fireEvent.click(deploy);
  expect(deploy.getAttribute("aria-expanded")).toBe("true");
  expect(text("Deploy-details")).toBe("Runs0State—");
});

test("a list keeps actions behind a button of their own", () => {
  const press = vi.fn();
  // A blank label together with an id containing "action" makes this an action column. It comes
  // first, yet the row is still titled by Name.
  const actionColumn = { id: "rowActions", label: " ", render: () => <Text>{"Log"}</Text> };
  renderTable(
    {
      columns: [actionColumn, ...columns],
      onRowPress: press,
      rowActions: (_, { revealed }) => <Text>{revealed ? "Run" : ""}</Text>,
    },
    400,
  );
  expect(text("Build")).toBe("Buildruns 12 · Running");
  fireEvent.click(screen.getByTestId("Build-toggle"));
  expect(text("Build-actions")).toBe("LogRun");
  expect(screen.getByTestId("Build-toggle").getAttribute("aria-label")).toBe("Hide row actions");
  // The toggle sits in a row that has its own press handler, and using it must not trigger that
  // handler.
  expect(press).not.toHaveBeenCalled();
});

test("an action column's text is wrapped in a text element in a list", () => {
  const actionColumn = { id: "actions", label: "", render: () => "Locked" };
  renderTable(
    { columns: [...columns, actionColumn], rows: jobs.slice(0, 1), rowDetailsOpen: () => true },
    400,
  );
  // A phone throws on a string outside a text element; react-native-web marks those with `dir`.
  expect(screen.getByText("Locked").getAttribute("dir")).toBe("auto");
});

test("component cells are summarized by their titles", () => {
  renderTable(
    {
      columns: [
        {
          id: "name",
          label: "Name",
          render: (job) => <TableTitleCell title={job.name} subtitle="by Ann" />,
        },
        { id: "at", label: "At", render: () => <TableTimeCell primary="9:00" secondary="today" /> },
        { id: "runs", label: "Runs", summary: () => "often" },
      ],
    },
    400,
  );
  // An element's text is taken from props such as `title` or `primary`, so "today" is left out.
  // "often" comes from the column's own `summary`, which replaces the cell's value.
  expect(text("Build-summary")).toBe("9:00 · often");
});

test("a row keeps its expanded state while it stays in the table", () => {
  const details = { rowDetails: (job: Job) => <Text>{job.state}</Text> };
  const update = renderTable({ ...details, rowDetailsOpen: (job) => job.name === "Build" });
  const isOpen = () => jobs.map((job) => has(`${job.name}-details`));
  expect(isOpen()).toEqual([true, false]);
  // `rowDetailsOpen` decides only how a row starts out, so Deploy stays closed here.
  update({ rowDetailsOpen: () => true });
  expect(isOpen()).toEqual([true, false]);
  update({ rows: [] });
  // The rows return because this update no longer passes the empty list. They count as new, so
  // both now start open.
  update({ rowDetailsOpen: () => true });
  expect(isOpen()).toEqual([true, true]);
});

test("strings below a row and in its details are wrapped in text elements", () => {
  renderTable({
    rowBelow: () => "Nightly",
    rowDetails: () => "On main",
    rowDetailsOpen: () => true,
  });
  for (const words of ["Nightly", "On main"]) {
    // There are two matches, one per row. The innermost element holding the string has no test ID,
    // so it is not the box itself.
    expect(screen.getAllByText(words).map((text) => text.hasAttribute("data-testid"))).toEqual([
      false,
      false,
    ]);
  }
});

test("cells that read the palette themselves follow the theme", () => {
  renderTable({ columns: [{ id: "name", label: "Name", render: () => ZODA_THEME.text }] });
  expect(text("Build")).toBe("#EDEDEF");
  // No prop changes here, so the new colour appears only if the table itself renders again on a
  // theme switch.
  act(() => setActiveZodaTheme("light"));
  expect(text("Build")).toBe("#1C1C1A");
  // The cleanup after each test restores mocks only, so the theme has to be put back by hand.
  act(() => setActiveZodaTheme("dark"));
});

test("a group that comes back after other rows has a heading again", () => {
  const groups = ["A", "A", "B", undefined, "B"];
  renderTable({
    rows: groups.map((group, index) => ({ name: String(index), group })),
    rowGroup: (job) => job.group,
    groupNote: (_, run) => run.length,
  });
  const headings = groups.map(
    (_, index) => screen.queryByTestId(`table-group-${index}`)?.textContent,
  );
  // Headings are looked up by the index of a run's first row. The row without a group ends the
  // first run of B, so the B at index 4 starts another, and each note counts only its own run.
  expect(headings).toEqual(["A2", undefined, "B1", undefined, "B1"]);
});

test("a right click requests the row's menu at the pointer", () => {
  const onSecondaryAction = vi.fn();
  renderTable({ onRowPress: () => {}, onRowSecondaryAction: onSecondaryAction });
  fireEvent.contextMenu(screen.getByTestId("Deploy-press"), { clientX: 30, clientY: 40 });
  // The point is passed on in window coordinates; the mocked row begins at 10, 20, and that offset
  // is not subtracted.
  expect(onSecondaryAction.mock.calls).toEqual([[jobs[1], { x: 30, y: 40 }]]);
});

test("loading shows its block once it takes long, and the rows after that", () => {
  // Fake timers must be in place before the first render, so that a timer started there is already
  // under the test's control.
  vi.useFakeTimers();
  const update = renderTable({ loading: true });
  expect([has("table"), has("table-loading")]).toEqual([false, false]);
  pass(350);
  expect(has("table-loading")).toBe(true);
  update({ loading: false });
  // The check comes only after this further wait, so the exact moment at which the block gives way
  // to the rows is left open.
  pass(1000);
  expect([has("table"), has("table-loading")]).toEqual([true, false]);
  vi.useRealTimers();
});
