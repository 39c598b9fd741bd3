/*
 * Feeds shell code to `splitShellCode` and `shellWords`, and compares the commands and words they
 * find. The cases centre on operators and blanks that end nothing because quotes, substitutions,
 * comments or here-documents hold them.
 */
import { expect, it } from "vitest";
import { shellWords, splitShellCode } from "./shellCode";

it.each([
  ["a 2>&1 &>log | b & c", ["a 2>&1 &>log", "b", "c"]],
  ['a \'b;c\' "d;\\"e" f\\;g', ['a \'b;c\' "d;\\"e" f\\;g']],
  ["# it's a; b\na # it's\nb", ["a", "b"]],
  ["a \\\n  && b", ["a", "b"]],
  ['a $(b; c) `d; e` "$(f "g"; h)"; i', ['a $(b; c) `d; e` "$(f "g"; h)"', "i"]],
  ["a <<'END' | b\nit's; c\nEND\nd", ["a <<'END'", "b\nit's; c\nEND", "d"]],
  ['a "$(b <<END\n"; c\nEND\n)" && d', ['a "$(b <<END\n"; c\nEND\n)"', "d"]],
  [`a <<${"E".repeat(40_000)}\nb`, [`a <<${"E".repeat(40_000)}\nb`]],
  // A shell would look for the line "x y".
  ["a <<'x y'\nx\nb", ["a <<'x y'", "x", "b"]],
])("finds the commands of %j", (code, commands) => {
  // " " is not among the separators, so blanks stay inside a command.
  const parts = splitShellCode(code, ["&&", "||", ";", "|", "&"]);
  expect(parts.map(({ text }) => text)).toEqual(commands);
  // Each part must be an exact slice of the code at its `start`.
  for (const { text, start } of parts) expect(code.startsWith(text, start)).toBe(true);
});

it("reads the words of a command without quotes and redirections", () => {
  const command = `git commit -m 'It'\\''s "done"' "a \\"b\\"" c\\ d 2>&1 > log >>log "$(e "f")"`;
  // "2>&1" and ">>log" drop out as single words, while a lone ">" also takes the "log" after it.
  // The substitution loses its outer quotes only.
  const words = ["git", "commit", "-m", `It's "done"`, 'a "b"', "c d", '$(e "f")'];
  expect(shellWords(command)).toEqual(words);
});
