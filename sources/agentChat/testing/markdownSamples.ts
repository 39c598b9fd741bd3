/** Texts for the markdown parser's tests and its benchmark. */

export const TYPICAL_ANSWER = `## Summary

I looked into the failing build. The client **retried at a fixed rate**, so \`retry()\` kept the server
busy whenever it was *already* down. The background is at https://example.com/docs/backoff.

### What I changed

1. Delays now double with every attempt
   - they are capped at **30 seconds**
   - a little jitter keeps clients apart
2. \`client.ts\` passes the attempt number on
3. The [design note](https://example.com/note) is updated

\`\`\`ts
export function retry(attempt: number): Promise<void> {
  const delay = Math.min(1000 * 2 ** attempt, 30_000);
  return wait(delay + jitter(delay));
}
\`\`\`

| Attempt | Before | After |
|---|---|---|
| 1 | 1 s | 2 s |
| 5 | 1 s | 30 s |

> The old behaviour is still available behind a flag,
> but nothing in the repository uses it.

---

All 12 tests pass. Shall I open a pull request, or would you like to review the change first?

<options>
<option>Open a pull request</option>
<option>Show me the diff</option>
</options>
`;

/**
 * Only whole units are repeated, so the text may run over the length by less than one unit: "[a]("
 * for a length of 10 gives 12 characters.
 */
const repeated = (unit: string) => (length: number) => unit.repeat(Math.ceil(length / unit.length));

function staircase(length: number): string {
  // One staircase indents its items by 0 to 119 spaces and has 7980 characters. A longer text
  // starts again at the margin, so the indentation stays bounded however long the text gets, and a
  // short positive length still gives one full staircase.
  const steps = Array.from({ length: 120 }, (_, depth) => `${" ".repeat(depth)}- item\n`);
  return repeated(steps.join(""))(length);
}

function codeMarks(length: number): string {
  // Runs of 1 to n backticks add up to n(n + 1) / 2, so n is about the root of twice the length. A
  // length of 5000 gives 100 runs with 5050 backticks. Array.from drops the fraction of the root.
  const longest = Math.sqrt(2 * length);
  // A code span closes only at a run as long as the one that opened it. No two runs here are
  // equally long, so a parser that searches ahead from each one finds nothing.
  return Array.from({ length: longest }, (_, index) => `${"`".repeat(index + 1)}a`).join("");
}

/** Each makes a text of about the given length that a careless parser overflows or hangs on. */
export const HOSTILE_TEXTS: Readonly<Record<string, (length: number) => string>> = {
  "nested quotes": repeated(">"),
  "nested lists": staircase,
  "open brackets": repeated("["),
  "unclosed links": repeated("[a]("),
  "parentheses in a link": (length) => `[a](${repeated("(b)")(length)}`,
  "addresses without a host": repeated("https://"),
  asterisks: repeated("*"),
  "unclosed emphasis": repeated("*a **b "),
  // The letter keeps the backticks off the start of the line, where three or more would open a
  // fenced block.
  backticks: (length) => `a${repeated("`")(length)}`,
  "code marks of all lengths": codeMarks,
  pipes: repeated("|"),
  "a log with pipes": repeated("a | b\n"),
  "a wide table": (length) => `${repeated("a|")(length)}\n-|-`,
  "blank lines in a list": (length) => `- a\n${repeated("\n")(length)}- b`,
  "a path with trailing dots": (length) => `/a${repeated(".")(length)}x`,
  "a link with trailing dots": (length) => `http://a${repeated(".")(length)}`,
  "unclosed options": (length) => `<options>\n${repeated("<option>")(length)}`,
};
