import { fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { AgentToolError } from "../toolFrame";
import { AgentCommandDisclosure } from "./commandDisclosure";
import { AgentDiffDisclosure } from "./diffDisclosure";
import { AgentEditedFilesSummary } from "./editedFilesSummary";
import { createAgentFilePreview } from "./filePreview";
import { AgentMinimalToolDisclosure } from "./minimalDisclosure";
import { AgentReadFileDisclosure } from "./readFileDisclosure";

/**
 * A string has to match the whole accessible name, while a pattern may match part of it. File rows
 * need a pattern because their name also holds the counts. No match, or more than one, throws.
 */
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

test("a disclosure without a body is disabled, and a host may leave out its chevron", () => {
  const renderChevron = vi.fn(() => null);
  const { container } = render(
    <AgentMinimalToolDisclosure
      title="Title"
      leadingStatusColor="red"
      trailing={<Text>hidden</Text>}
      renderChevron={renderChevron}
    />,
  );
  // The header has no body, so this press must change nothing. The trailing text stays out because
  // a status color is set.
  press("Title");
  expect(container.textContent).toBe("Title");
  expect(renderChevron).toHaveBeenLastCalledWith({ expanded: false, disabled: true });
});

// Blank output and a blank error count as absent, and an empty directory adds no line. In the
// second case the leading line feed of the output stays, and a single one separates "out" from
// "err".
test.each([
  [{ stdout: " \n", cwd: "" }, "$lsCommand completed with no output"],
  [{ stdout: "\nout\n", stderr: "err", error: " ", cwd: "/a" }, "cwd /a$ls\nout\nerr"],
  [{ error: "Exit code 2" }, "$lsExit code 2"],
])("a command with %j", (props, body) => {
  const { container } = render(<AgentCommandDisclosure summary="Run" command="ls" {...props} />);
  expect(container.textContent).toBe("Run›");
  press("Run");
  expect(container.textContent).toBe(`Run⌄${body}`);
});

test("a diff disclosure counts lines unless it is given the counts", () => {
  const props = {
    filePath: "a.ts",
    oldText: "a",
    newText: "b\nc",
    movePath: "b.ts",
    renderDiff: () => <Text>diff</Text>,
  };
  const { container, rerender } = render(<AgentDiffDisclosure {...props} />);
  // Going from "a" to "b\nc" removes one line and adds two.
  expect(container.textContent).toBe("a.ts›+2-1");
  rerender(<AgentDiffDisclosure {...props} stats={{ additions: 7, deletions: 0 }} />);
  press(/a.ts/);
  expect(container.textContent).toBe("a.ts⌄+7-0moved to b.tsdiff");
});

test("the edited-files summary keeps one row open and reveals the rest on review", () => {
  // Four files with 2 additions each give +8. File "a" has no diff, so "b" is the first that can
  // open, and with three rows visible only "d" is hidden.
  const files = ["a", "b", "c", "d"].map((key) => ({
    key,
    filePath: `${key}.ts`,
    additions: 2,
    deletions: 1,
    hasDiff: key !== "a",
  }));
  render(
    <AgentEditedFilesSummary
      files={files}
      renderChevron={() => null}
      renderDiff={({ row }) => <Text>{`diff of ${row.key}`}</Text>}
    />,
  );
  const openDiffs = () => screen.queryAllByText(/^diff of/).map((diff) => diff.textContent);
  for (const text of ["Edited 4 files", "+8", "Show 1 more file", "▾"]) screen.getByText(text);
  expect(openDiffs()).toEqual(["diff of b"]);
  press(/c.ts/);
  expect(openDiffs()).toEqual(["diff of c"]);
  press(/c.ts/);
  expect(openDiffs()).toEqual([]);
  // Nothing is open at this point, so the press opens the first diff again and also shows "d".
  press("Review");
  expect(openDiffs()).toEqual(["diff of b"]);
  screen.getByText("d.ts");
  expect(screen.queryByText(/^Show/)).toBeNull();
});

test("a file that is too short for the toggle is not cut", () => {
  // Fifteen line feeds make 16 lines, which is exactly the limit and therefore not yet long.
  const content = `${"x\n".repeat(15)}last`;
  expect(createAgentFilePreview(content, false)).toMatchObject({ text: content, isLong: false });
});

test("a long file stays fully shown after its disclosure was closed and reopened", () => {
  render(
    <AgentReadFileDisclosure
      content={"x\n".repeat(16)}
      renderContent={({ text }) => <Text>{`${text.length} characters`}</Text>}
    />,
  );
  press("Read file");
  // The text has 17 lines. The preview keeps 12 of them, which is 12 letters and 11 line feeds,
  // and leaves 5 hidden.
  screen.getByText("23 characters");
  press("Show 5 more lines");
  // The first press closes the disclosure and the second opens it again.
  press("Read file");
  press("Read file");
  screen.getByText("32 characters");
  screen.getByText("Collapse (showing all 17 lines)");
});

// An error tag with nothing inside is shown as it came, but still with the icon.
test.each([
  ["plain", "plain"],
  ["a <tool_use_error> b </tool_use_error>", "⚠b"],
  ["<tool_use_error></tool_use_error>", "⚠<tool_use_error></tool_use_error>"],
])("the error block of %j", (message, text) => {
  expect(
    render(<AgentToolError message={message} warningIcon={<Text>⚠</Text>} />).container.textContent,
  ).toBe(text);
});
