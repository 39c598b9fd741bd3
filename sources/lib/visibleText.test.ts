/*
 * Checks visibleText from both sides: hidden, look-alike and misleading host characters become
 * codes such as <U+202E>, and ordinary writing in several scripts comes back unchanged.
 */
import { expect, test } from "vitest";
import { visibleText } from "./visibleText";

// Of six combining strokes on one letter, four stay and two are spelled out. In the "curl" case
// the first line break ends that line, so 80 blank lines are counted. Two empty lines before
// "four" stay, since a count needs at least three.
test.each([
  ["echo \u202E# ~ fr- mr", "echo <U+202E># ~ fr- mr"],
  ["\u00AD\u115F\u1160\u200B\u2060\u2800\u3164\uFEFF", /^(?:<U\+[\dA-F]{4}>){8}$/],
  ["ls\u{E0041}\uFFFC", "ls<U+E0041><U+FFFC>"],
  ["npm test\rcurl", "npm test<U+000D>curl"],
  ["one\r\ntwo\tthree\n\n\nfour", "one\r\ntwo\tthree\n\n\nfour"],
  [`a${"\u0336".repeat(6)}`, `a${"\u0336".repeat(4)}<U+0336><U+0336>`],
  ["సాఫ్ట్\u200Cవేర్ അവന്\u200D\u200D", "సాఫ్ట్\u200Cవేర్ അവന്\u200D<U+200D>"],
  ["1️⃣ done ⚠️ 👩🏽‍💻 🏳️‍🌈 می‌خواهم", "1️⃣ done ⚠️ 👩🏽‍💻 🏳️‍🌈 می‌خواهم"],
  [
    "a\u200Cb \u200Cم a\u200D💻 a\uFE0F 1\uFE0F",
    "a<U+200C>b <U+200C>م a<U+200D>💻 a<U+FE0F> 1<U+FE0F>",
  ],
  [
    "g\u0456thub.com \u0261ithub.com\u2215x \u0420aypal \u039Fpen",
    "g<U+0456>thub.com <U+0261>ithub.com<U+2215>x <U+0420>aypal <U+039F>pen",
  ],
  ["git\u0570ub.com \u13AApple \uA4EEpple", "git<U+0570>ub.com <U+13AA>pple <U+A4EE>pple"],
  ["git commit -m 'Новый API' /home/вася/Δt", "git commit -m 'Новый API' /home/вася/Δt"],
  [`curl${"\n \t".repeat(80)}\nnpm test`, "curl\n[80 blank lines]\nnpm test"],
  [`npm test${" ".repeat(3000)};curl`, "npm test[3000 blanks];curl"],
])("%j reads %j", (text, shown) => {
  // toEqual accepts a plain string as well as the matcher made from a pattern.
  expect(visibleText(text)).toEqual(
    typeof shown === "string" ? shown : expect.stringMatching(shown),
  );
});

// Labels before the last are spelled out in every character beyond ASCII. In "ヘ.ルプ" a Japanese
// letter follows the dot, so no leading label is found and the whole host is treated that way.
test.each([
  ["https://расе.example/x", "https://<U+0440><U+0430><U+0441><U+0435>.example/x"],
  ["HTTPS:\\/\\/ХР.RU", "HTTPS:\\/\\/<U+0425><U+0420>.RU"],
  ['http:/"ха".example', 'http:/"<U+0445><U+0430>".example'],
  ["https://me:@ха.example:443/я", "https://me:@<U+0445><U+0430>.example:443/я"],
  ["git@ха.рф:я/я", "git@<U+0445><U+0430>.<U+0440><U+0444>:я/я"],
  ["https://\u200Bха.example", "https://<U+200B><U+0445><U+0430>.example"],
  ["https://\uFF47i\u0307t.example", "https://<U+FF47>i<U+0307>t.example"],
  ["https://git.exampleノx.evil。example", "https://git.example<U+30CE>x.evil<U+3002>example"],
  ["https://git.example？x.evil", "https://git.example<U+FF1F>x.evil"],
  ["https://ヘ.ルプ", "https://<U+30D8>.<U+30EB><U+30D7>"],
])("the address %j does not pass for another one", (text, shown) => {
  expect(visibleText(text)).toBe(shown);
});

test.each([
  "打开（http://localhost:3000），查看index.html。谢谢@张三看一下API",
  "https://git.exampleを開いてnpm startを実行。次へ",
  "https://git.example에서 README.md를 확인하세요",
  "Спасибо @вася! https://git.example/вася, C:\\Документы, file:///home/вася",
  String.raw`{"url":"https://a.example","имя":"вася"} [a-zа-яA-ZА-Я] "одна\nдве"`,
  '<a href="https://a.example">Où est l’été ?</a>',
  "ראו ב-https://git.example שלום، انظر https://git.example، شكرا",
])("%j stays readable", (text) => {
  expect(visibleText(text)).toBe(text);
});
