/*
 * Renders markdown and compares the text that reaches the reader, including the targets shown
 * behind links. The last test calls `textParts` directly.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { MarkdownView } from "./markdownView";
import { textParts } from "./nodeParts";

test("code inside bold text and links is shown as code", () => {
  // The last piece leaves both bold and code open, as a text can while it still grows, and must
  // read "c" without its marks.
  const text = "**Run `npm test` or ``a`b``** or [`a`](https://b.c) or **`c";
  const { container } = render(<MarkdownView text={text} />);
  expect(container.textContent).toBe("Run npm test or a`b or a or c");
  expect(screen.getByRole("link").textContent).toBe("a");
});

test.each([
  ["[a.ts](/x/y/z/a.ts:42)", "a.ts (y/z)"],
  ["[a.ts](z/a.ts#L3-L9)", "a.ts (z)"],
  ["[`z/a.ts`](/x/y/z/a.ts)", "z/a.ts"],
  ["[the *log*](b/c.txt)", "the *log* (b/c.txt)"],
  ["[a@b.c](mailto:a@b.c)", "a@b.c"],
  ["[a.md](./a.md#setup)", "a.md"],
  ["[Setup](#setup)", "Setup"],
  ["[a.cs](src/C#/a.cs)", "a.cs (src/C#)"],
])("the link %s, which cannot be followed, reads %j", (text, shown) => {
  const { container } = render(<MarkdownView text={text} />);
  expect(container.textContent).toBe(shown);
});

// No assertion measures the time: a search that starts over at each of the 400,000 signs would
// show as a very slow test.
test("a link with many signs is compared in linear time", () => {
  const { container } = render(<MarkdownView text={`[a](${"#".repeat(400_000)}/x)`} />);
  expect(container.textContent).toMatch(/^a \(#+\/x\)$/);
});

test.each([
  ["a block", "```sh\nls \u202E# fr- mr\n```"],
  ["a diagram", "```mermaid\nls \u202E# fr- mr\n```"],
  ["a line", "Run `ls \u202E# fr- mr`"],
  ["a bold line", "**Run `ls \u202E# fr- mr`**"],
])("code in %s shows characters that would reverse it", (_, text) => {
  // The pattern is tied only to the end, since a block shows its language before the code and a
  // line begins with "Run".
  const { container } = render(<MarkdownView text={text} />);
  expect(container.textContent).toMatch(/ls <U\+202E># fr- mr$/);
});

test("the parts of a long text hold every line, and more text changes only the last one", () => {
  const text = "one\n\n\ntwo\n".repeat(1000);
  const parts = textParts(text);
  // The 10,000 characters are cut after 2,004, 4,010, 6,014 and 8,020, which gives five parts.
  expect(parts.length).toBeGreaterThan(3);
  expect(parts.join("\n")).toBe(text);
  expect(textParts(`${text}three`).slice(0, -1)).toEqual(parts.slice(0, -1));
});
