/*
 * Checks the text functions that recolour and compose glyphs, then the parser that turns SVG text
 * into shapes for the phone. The composition cases compare whole strings, so a change in attribute
 * order or rounding fails them. The last cases feed in active content and malformed files of about
 * 262,000 characters, where the result matters as much as the time it takes.
 */
import { render } from "@testing-library/react";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { SvgAst } from "react-native-svg";
import { expect, test } from "vitest";
import { parseInertSvg, svgImageAddress } from "./inertSvg";
import { colorizeMonochromeSvg, composeCutoutMarkSvg } from "./svgText";

const look = { size: 16, glyph: 13, disc: "#111", cutout: "rgba(1, 2, 3, .5)" };

// The upper-case name, the spaces and the single quotes must survive, since only the value is
// replaced. The second colour would close the attribute early, so black is written in its place.
test("only monochrome paint is recoloured, and only to a plain colour", () => {
  const svg = `<path fill="none" STROKE = 'White' stop-color="#f00"/>`;
  expect(colorizeMonochromeSvg(svg, "#abc")).toBe(
    `<path fill="none" STROKE = '#abc' stop-color="#f00"/>`,
  );
  expect(colorizeMonochromeSvg(svg, `' onload='x`)).toContain(`STROKE = '${ZODA_THEME.black}'`);
});

// Both forms describe a box of 24 by 24. The scale is 13 / 24 = 0.541667, and the margin is (16 -
// 13) / 2 = 1.5. The quoted ">" must not end the root tag, and the root's `fill` moves to the
// inner group.
test.each([`viewBox="0,0 24 24"`, `width="24px" height="24px"`])(
  "a glyph with %s is centred on its disc",
  (box) => {
    expect(
      composeCutoutMarkSvg(
        `<?xml version="1.0"?>\n<svg id="a>b" ${box} fill="currentColor"><path/></svg>\n`,
        look,
      ),
    ).toBe(
      `<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16" viewBox="0 0 16 16"><circle cx="8" cy="8" r="8" fill="#111"/><g transform="translate(1.5 1.5) scale(0.541667)"><g fill="rgba(1, 2, 3, .5)"><path/></g></g></svg>`,
    );
  },
);

test.each([
  ["no size", "<svg></svg>"],
  ["a flat view box", `<svg viewBox="0 0 24 0"></svg>`],
  ["text after its end", `<svg viewBox="0 0 1 1"></svg>x`],
  ["a very long name", `<svg ${"a".repeat(262_000)}></svg>`],
])("a glyph with %s is refused", (_name, svg) => {
  expect(composeCutoutMarkSvg(svg, look)).toBeNull();
});

test("the phone's form keeps shapes and drops everything that runs or loads", () => {
  const ast =
    parseInertSvg(`<svg onload="evil()"><script>evil()</script><image href="https://evil.example/a"/>
    <foreignObject><path d="evil"/></foreignObject>
    <g onPress="evil()" ref="evil">evil<use xlink:href="https://evil.example/b"/><use href="#own"/><path d="M0 0h1"/></g></svg>`);
  expect(ast?.props).toEqual({});
  const { innerHTML } = render(<SvgAst ast={ast} />).container;
  expect(innerHTML).not.toContain("evil");
  expect(innerHTML).toContain('href="#own"');
  expect(innerHTML).toContain('d="M0 0h1"');
  expect(parseInertSvg("<svg><g></svg>")).toBeNull();
});

// A quadratic search would outlast the test's time limit.
test("a malformed file of the largest size does not freeze the screen", () => {
  expect(parseInertSvg(`<svg><g></svg>${"a".repeat(262_000)}\r`)).toBeNull();
  expect(svgImageAddress("<svg ".repeat(52_000))).toMatch(/^data:image\/svg\+xml;base64,/);
});
