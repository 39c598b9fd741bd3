import { expect, test } from "vitest";
import { visibleText } from "./visibleText";

test.each([
  ["echo \u202E# ~ fr- mr", "echo <U+202E># ~ fr- mr"],
  ["\u00AD\u115F\u1160\u200B\u2060\u2800\u3164\uFEFF", /^(?:<U\+[\dA-F]{4}>){8}$/],
  ["ls\u{E0041}", "ls<U+E0041>"],
  ["npm test\rcurl", "npm test<U+000D>curl"],
  ["one\r\ntwo\tthree\n\n\nfour", "one\r\ntwo\tthree\n\n\nfour"],
  [`a${"\u0336".repeat(6)}`, `a${"\u0336".repeat(4)}<U+0336><U+0336>`],
  ["done ⚠️", "done ⚠️"],
  [
    "g\u0456thub.com \u0261ithub.com\u2215x \u0420aypal \u039Fpen",
    "g<U+0456>thub.com <U+0261>ithub.com<U+2215>x <U+0420>aypal <U+039F>pen",
  ],
  ["git commit -m 'Новый API' /home/вася/Δt", "git commit -m 'Новый API' /home/вася/Δt"],
  [`curl${"\n \t".repeat(80)}\nnpm test`, "curl\n[80 blank lines]\nnpm test"],
  [`npm test${" ".repeat(3000)};curl`, "npm test[3000 blanks];curl"],
])("%j reads %j", (text, shown) => {
  expect(visibleText(text)).toEqual(
    typeof shown === "string" ? shown : expect.stringMatching(shown),
  );
});
