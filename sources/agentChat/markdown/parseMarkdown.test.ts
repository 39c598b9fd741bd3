/*
 * Checks the parser by printing its nodes as short strings and comparing these with expected ones.
 * `show` sends a text through `parseMarkdown` and the block printers, while the span tables call
 * `parseMarkdownSpans` directly and need only `showSpans`. The printers call each other for nested
 * lists and quotes, so one string shows the whole tree. The last tests feed in growing, huge and
 * deeply nested texts.
 */
import { describe, expect, test } from "vitest";
import { HOSTILE_TEXTS, TYPICAL_ANSWER } from "../testing/markdownSamples";
import type { MarkdownBlock, MarkdownListItem, MarkdownSpans } from "./markdownTypes";
import { parseMarkdown } from "./parseMarkdown";
import { parseMarkdownSpans } from "./spans";

/**
 * The "¦" makes the borders between spans visible, so a text cut in the wrong place fails even if
 * its styles are right.
 */
const showSpans = (spans: MarkdownSpans): string =>
  spans
    .map(
      ({ styles, text, url }) =>
        `${styles.map((style) => `${style}:`).join("")}${text}${url ? `→${url}` : ""}`,
    )
    .join("¦");

/**
 * Nested lists follow the item's text without a separator: "a" with a list of "b" below it prints
 * as "aul(b)".
 */
function showItem(item: MarkdownListItem): string {
  const number = "number" in item ? `${item.number}.` : "";
  return `${number}${showSpans(item.spans)}${item.children.map(showBlock).join("")}`;
}

function showBlock(block: MarkdownBlock): string {
  switch (block.type) {
    case "text":
      return `p(${showSpans(block.content)})`;
    case "header":
      return `h${block.level}(${showSpans(block.content)})`;
    case "zoda-block":
      // A block without a language prints "null" here.
      return `code:${block.language}(${block.content})`;
    case "mermaid":
      return `mermaid(${block.content})`;
    case "horizontal-rule":
      return "hr";
    case "options":
      return `options(${block.items})`;
    case "image":
      return `img(${block.alt},${block.url})`;
    case "blockquote":
      return `quote(${block.content.map(showBlock).join(" ")})`;
    case "table":
      // Each row becomes a string with commas between its cells before `join` puts ";" between the
      // rows, so "a,b;1" has two headers and a row of one cell.
      return `table(${[block.headers, ...block.rows].map((row) => row.map(showSpans)).join(";")})`;
    default:
      return `${block.type === "list" ? "ul" : "ol"}(${block.items.map(showItem)})`;
  }
}

const show = (text: string) => parseMarkdown(text).map(showBlock).join(" ");

// In the "\t- ```sh" case the tab counts 4 and the marker 2, so the code loses an indent of 6 and
// follows an empty item. "2. ```b```" stays a list item, because a fence line has no backticks
// after its opening run. In the docstring case the inner fences are indented by 4, which is too
// far in to close a block opened at 0.
test.each([
  ["## **Title** `x` *y*", "h2(Title¦ ¦zoda:x¦ ¦y)"],
  ["####### a\n\n#b", "p(####### a) p(#b)"],
  ["a\n#\tb", "p(a) p(#\tb)"],
  ["a\r\n b\u2028c\u0085\nd", "p(a b c) p(d)"],
  ["```mermaid\na\n```\n```Mermaid\n b\n\nc", "mermaid(a) code:Mermaid( b\n\nc)"],
  ["```\n> a\n ``` \n---\n___", "code:null(> a) hr p(___)"],
  [
    "1. a\n   ```py\n   if b:\n       c\n\td\n   ```\n2. e",
    "ol(1.a) code:py(if b:\n    c\n\td) ol(2.e)",
  ],
  ["\t- ```sh\n\t  a\n\t  ```\n2. ```b```", "ul() code:sh(a) ol(2.zoda:b)"],
  ["````md\n```sh\na\n```\n`````\nb", "code:md(```sh\na\n```) p(b)"],
  [
    '```py\ndef f():\n    """\n    ```\n    f()\n    ```\n    """\n```\nb',
    'code:py(def f():\n    """\n    ```\n    f()\n    ```\n    """) p(b)',
  ],
  ["1. a\n   ```\nb:\n  c\n\n   ```", "ol(1.a) code:null(b:\n  c\n)"],
  ["```a``` b\n```c\nd", "p(zoda:a¦ b) code:c(d)"],
  ["- a\n  - b\n-", "ul(aul(b),)"],
  ["1. a\n   - b\nc\nd\n2. e", "ol(1.aul(b)) p(c d) ol(2.e)"],
  ["• a\n– b\n\u200B− c", "ul(a,bul(c))"],
  ["— a\n1) b", "p(— a 1) b)"],
  ["Since\n2024. it works", "p(Since) ol(2024.it works)"],
  ["1. a\n\n1. b\nmore\n\ntext", "ol(1.a,1.b more) p(text)"],
  ["- a\n1. b", "ul(a) ol(1.b)"],
  ["- a\n\t- b\n  1. c\n- d", "ul(aul(b)ol(1.c),d)"],
  ["a|b\n\n-|:=\n|1|\n|\n\nx | y | z\nend", "table(a,b;1;x,y,z) p(end)"],
  ["|a|\n|-|\n|1|\n\n|2|\n\nx | y", "table(a;1;2) p(x | y)"],
  ["|a|\n|-|\n|1|\n\n|b|\n|-|\n|2|\nsee `x | y`", "table(a;1) table(b;2) p(see ¦zoda:x | y)"],
  ["|a|b|\n|-|-|\n|`|z|\n|`x|y`|x\\|y|", "table(a,b;zoda:,z;zoda:x|y,x|y)"],
  ["|a|\n|-|\n|`x | y", "table(a;zoda:x | y)"],
  ["a | b\nc | d", "p(a | b c | d)"],
  ["text\na | b\n- | -", "p(text) table(a,b)"],
  ["<options>\n<option> a </option><option>b</option>\nno\n</options>\nc", "options( a ) p(c)"],
  ["<options><option>a</option></options>\nswallowed", ""],
  ["![alt]( a.png )\n(./b.JPG).\nsee /c.png", "img(alt,a.png) img(,./b.JPG) p(see /c.png)"],
  ["> a\nb\n\n\n> c\n\nd", "quote(p(a b) p(c)) p(d)"],
  [">> a\n> # b\nc", "quote(quote(p(a)) h1(b)) p(c)"],
])("blocks of %j", (text, expected) => {
  expect(show(text)).toBe(expected);
});

// Bold wins where both styles are on, but the italic marks still split the span: "**b *c***" gives
// two bold ones. "on[type](event, a)" stays text because a letter stands before the bracket and
// the target has none of "/.#:", whereas the address behind "so[1]" has them.
test.each([
  ["a **b** *c* `d`", "a ¦bold:b¦ ¦italic:c¦ ¦zoda:d"],
  ["2 * 3 * 4 *a * b* c", "2 * 3 * 4 ¦italic:a * b¦ c"],
  ["***a*** **b *c***", "bold:a¦ ¦bold:b ¦bold:c"],
  ["这是**重要：**的 **PR**s", "这是¦bold:重要：¦的 ¦bold:PR¦s"],
  ["**src/**: a, **/help** **b**/**c**", "bold:src/¦: a, ¦bold:/help¦ ¦bold:b¦/¦bold:c"],
  ["**src/**/*.ts**: a", "bold:src/**/*.ts¦: a"],
  ["*a **b", "*a ¦bold:b"],
  ["**`a ** b` c** d", "bold:`a ** b` c¦ d"],
  ["``", "zoda:"],
  ["``a ` b`` `` `c` `` ```d", "zoda:a ` b¦ ¦zoda:`c`¦ ¦zoda:d"],
  ["`*a*` **b", "zoda:*a*¦ ¦bold:b"],
  ["[http://a](b) [c] [d]() [] [e", "http://a→b¦ [c] [d]() [] [e"],
  ["**http://a<b**", "bold:http://a→http://a¦bold:<b"],
  ["**[a](b)** [*c*](d)", "bold:a→b¦ ¦italic:c→d"],
  ['[a[b]](c_(d)) [e](f "g")', "a[b]→c_(d)¦ ¦e→f"],
  ["[a]( <b c> ) [d](e 'f') [g](/h i/j)", "a→b c¦ ¦d→e¦ ¦g→/h i/j"],
  ["on[type](event, a) and a[0](b)", "on[type](event, a) and a[0](b)"],
  ["so[1](https://a.b/c) See[c](c.md)", "so¦1→https://a.b/c¦ See¦c→c.md"],
])("spans of %j", (text, expected) => {
  expect(showSpans(parseMarkdownSpans(text, false))).toBe(expected);
});

test.each([
  "It takes *.ts and *.tsx, src/**/*.ts and **/*.js, but not dist/** or lib/**.",
  "O(n*m*k), 2*(a+b)*c*(d), 2**3 and 4**5, 2 ** 3 ** 4, 2* 3",
  "COUNT(*) or COUNT(*), SELECT *, a, \"*\" and '*'",
  "****1234, **** ****, a:***@b and c:***@d",
  "price* and cost*, \\*args and \\*\\*rest, C:\\*\\*.log",
  "***",
])("the asterisks of %j are text", (text) => {
  // Equality with the input means one plain span: a recognised marker would add a style prefix or
  // a "¦", or go missing.
  expect(showSpans(parseMarkdownSpans(text, false))).toBe(text);
});

// A closing bracket belongs to the address only if its opening one does, as in "c_(d)". An
// apostrophe needs a word character behind it, as in "c's", and a final "_" is cut off as
// punctuation.
test.each([
  ["(", "https://a.b/c", "). x"],
  ["see <", "https://a.b/c", ">."],
  ["(", "https://a.b/c_(d)", ")"],
  ['"', "https://a.b/c", '", d'],
  ["['", "https://a.b/c's", "']"],
  ["“", "http://[::1]:80/{id}", "”"],
  ["见（", "https://a.b/c", "）。"],
  ["于", "https://a.b/c", "。"],
  ["_", "https://a.b/c", "_"],
])("the address in %s%s%s ends where it should", (before, address, after) => {
  const spans = parseMarkdownSpans(before + address + after, false);
  expect(showSpans(spans)).toBe(`${before}¦${address}→${address}¦${after}`);
});

test("every prefix of an answer parses, and its last word is never lost outside markup", () => {
  const prose = TYPICAL_ANSWER.indexOf("<options>");
  for (let length = 0; length <= TYPICAL_ANSWER.length; length += 1) {
    const prefix = TYPICAL_ANSWER.slice(0, length);
    // From "<options>" on, words may rightly be missing, since an option shows only once its
    // closing tag has come. The sample must contain that tag, or `prose` is -1 and no word gets
    // checked.
    const lastWord = length <= prose ? (/[a-z]+$/i.exec(prefix)?.[0] ?? "") : "";
    expect(show(prefix)).toContain(lastWord);
  }
});

describe("hostile text", () => {
  // At this size, quadratic time would run into the test's time limit.
  test.each(Object.entries(HOSTILE_TEXTS))("1 MB of %s parses", (_, make) => {
    expect(() => parseMarkdown(make(1_000_000))).not.toThrow();
  });

  test("quotes and lists nest 50 deep, and what is deeper stays as text", () => {
    // Depths 0 to 49 take one ">" each, which leaves three of the 53 for the paragraph.
    expect(show(`${">".repeat(53)}a`)).toBe(`${"quote(".repeat(50)}p(>>>a)${")".repeat(50)}`);
    const list = show(
      Array.from({ length: 52 }, (_, depth) => `${" ".repeat(depth)}- a`).join("\n"),
    );
    // The last two of the 52 items find no level left, so their lines, markers included, join the
    // text of the 50th item.
    expect(list).toBe(`${"ul(a".repeat(50)} - a - a${")".repeat(50)}`);
  });
});
