/*
 * Compares the incremental parser with parseMarkdown on every prefix it is fed, and checks that it
 * copes with unrelated text and reuses unchanged nodes. Each test keeps one parser across its
 * calls, because the state carried between them is what is tested.
 */
import { expect, test } from "vitest";
import { TYPICAL_ANSWER } from "../testing/markdownSamples";
import { createGrowingMarkdownParser } from "./growingMarkdown";
import { parseMarkdown } from "./parseMarkdown";

const LOOKS_AHEAD = `text
a | b

-|-

1 | 2

- one

  1. nested\r\n\r
> quote
lazy

> quote

<options>
<option>a</option>

\`\`\`
</options>
c | d
e | f

|a|
|-|
|b|

|c|
|-|
|\`d|e\`|
1. \`\`\`\`sh
   f
   \`\`\`
   \`\`\`\`
/a.png
- item
`;

test.each([
  ["a typical answer", TYPICAL_ANSWER],
  ["blocks whose end depends on later lines", LOOKS_AHEAD.repeat(2)],
])("%s parses as a whole however it arrives", (_, text) => {
  // Step 1 stops at every possible cut, while step 7 delivers several characters at once, so a
  // piece can cross a line break.
  for (const step of [1, 7]) {
    const parse = createGrowingMarkdownParser();
    for (let length = 0; length <= text.length; length += step)
      expect(parse(text.slice(0, length))).toEqual(parseMarkdown(text.slice(0, length)));
  }
});

test("another text is parsed anew", () => {
  const parse = createGrowingMarkdownParser();
  parse("# a\n\nb\n\nc\n\nd");
  expect(parse("1. a\n")).toEqual(parseMarkdown("1. a\n"));
  expect(parse("- a\n")).toEqual(parseMarkdown("- a\n"));
});

test("a new piece leaves the nodes before it as they are", () => {
  const parse = createGrowingMarkdownParser();
  const [heading, list] = parse("# a\n- one\n- two\n- thr");
  const [sameHeading, grownList] = parse("# a\n- one\n- two\n- three");
  // `toBe` compares identity: an equal but rebuilt heading would fail. Only the list and its last,
  // growing item may be new objects.
  expect(sameHeading).toBe(heading);
  expect(grownList).not.toBe(list);
  const items = (node: unknown) => (node as { items: readonly unknown[] }).items;
  expect(items(grownList).map((item, index) => item === items(list)[index])).toEqual([
    true,
    true,
    false,
  ]);
});
