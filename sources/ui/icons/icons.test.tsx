/*
 * Checks which source an icon name is drawn from, at what size, and how it is announced. Most
 * tests reduce a rendered icon to one short string through `renderedGlyph`, which relies on the
 * font components printing names instead of characters. The remaining tests read the attributes of
 * the SVG or call the resolving functions directly.
 */
import { render } from "@testing-library/react";
import type { ReactElement } from "react";
import { expect, test, vi } from "vitest";
import { UnifiedLookScope } from "../controls/styles/controlScopes";
import { outlineGlyphMap } from "./iconFonts";
import { LineIcon } from "./lineIconWrapper";
import { OutlineIcon } from "./outlineIconWrapper";
import { ZanvoIcon } from "./productIcon";
import { resolveZanvoIcon, SEMANTIC_ICONS } from "./semanticIcons";
import { balancedIconSize, StrokeGlyph } from "./strokeIcons";

/**
 * Renders an icon and returns its source, glyph and size, such as "stroke cpu 18"; null if empty.
 */
function renderedGlyph(icon: ReactElement): string | null {
  const glyph = render(icon).container.firstElementChild;
  if (!glyph) return null;
  // Font glyphs are text elements, so their content already holds the font and the name, and the
  // size is parsed from a font size such as "14px".
  if (glyph.tagName !== "svg") {
    return `${glyph.textContent} ${Number.parseFloat((glyph as HTMLElement).style.fontSize)}`;
  }
  // The set lists a glyph's newest name first and the one that we use last.
  const name = /lucide-([\w-]+)$/.exec(glyph.getAttribute("class") ?? "")?.[1];
  // An SVG without a name in its class is reported as "own".
  return `${name ? `stroke ${name}` : "own"} ${glyph.getAttribute("width")}`;
}

// Both ends of the range from 10 to 16 are included, so 16 grows to 18 while 16.5 and 17 stay as
// they are.
test("small icons are balanced", () => {
  expect([9, 10, 12.5, 16, 16.5, 17].map(balancedIconSize)).toEqual([9, 12, 14.5, 18, 16.5, 17]);
});

// A size of 12 must come out as 14; if a wrapper and the glyph inside it both balanced it, the
// result would be 16. "constructor" is a property that plain objects inherit, so a lookup that is
// not limited to own keys would wrongly find something. The last rows cover names that move on to
// the stroke set.
test.each([
  [() => <StrokeGlyph name="cpu" />, "stroke cpu 18"],
  [() => <StrokeGlyph name="cpu" size={20} />, "stroke cpu 20"],
  [() => <StrokeGlyph name="constructor" />, null],
  [() => <LineIcon name="alert-triangle" size={12} />, "stroke triangle-alert 14"],
  [() => <LineIcon name="flask-conical" size={20} />, "stroke flask-conical 20"],
  [() => <LineIcon name="feather" size={12} />, "line feather 14"],
  [() => <OutlineIcon name="chevron-forward" size={20} />, "stroke chevron-right 20"],
  [() => <OutlineIcon name="logo-github" size={16} />, "outline logo-github 18"],
  [() => <ZanvoIcon name="user-shield" />, "own 12"],
  [() => <ZanvoIcon name="user-shield" size={14} />, "own 16"],
  [() => <ZanvoIcon name="device-phone" size={14} />, "stroke smartphone 16"],
  [() => <ZanvoIcon name="favorite" size={14} />, "stroke bookmark 16"],
  [() => <ZanvoIcon name="favorite-filled" size={14} />, "outline bookmark 16"],
  [() => <ZanvoIcon name="info" size={14} />, "solid info 16"],
  [() => <ZanvoIcon name="info" size={14} solid={false} />, "solid regular info 16"],
  // The solid font has neither.
  [() => <ZanvoIcon name="shield" size={14} />, "stroke shield 16"],
  [() => <ZanvoIcon name="alert-circle" size={14} />, "stroke circle-alert 16"],
])("%#: the glyph comes from the right source, balanced once", (icon, expected) => {
  expect(renderedGlyph(icon())).toBe(expected);
});

// "info" comes from the solid font in the ordinary look and changes source here. "ghost" shows
// that the solid font is still used as a fallback.
test("the unified look prefers stroke glyphs to the solid font", () => {
  const unified = (name: string) => (
    <UnifiedLookScope>
      <ZanvoIcon name={name} size={14} />
    </UnifiedLookScope>
  );
  expect(["info", "alert-circle", "ghost"].map((name) => renderedGlyph(unified(name)))).toEqual([
    "stroke info 16",
    "stroke circle-alert 16",
    "solid ghost 16",
  ]);
});

test("every name of the vocabulary has a glyph", () => {
  // The exact count makes any added or removed name show up here, so update it together with the
  // vocabulary.
  expect(Object.keys(SEMANTIC_ICONS)).toHaveLength(179);
  // Only names of the outline font are compared with a glyph map; entries of other families pass
  // this filter unchecked.
  const missing = Object.entries(SEMANTIC_ICONS).filter(
    ([, icon]) => icon.family === "outline-font" && !(icon.name in outlineGlyphMap),
  );
  expect(missing).toEqual([]);
  expect(resolveZanvoIcon("pencil-outline").name).toBe("create-outline");
  // A number is accepted and turned into a string. Unknown names end up in the solid font, and so
  // does "constructor", which must not match an inherited property.
  expect(resolveZanvoIcon(7)).toEqual({ family: "solid-font", name: "7" });
  expect(resolveZanvoIcon("constructor").family).toBe("solid-font");
});

// The style is nested on purpose, so it has to be flattened before the width and colour can be
// read. A width of 0 or a percentage gives no usable side, and the default of 18 applies.
test("a style's box holds the glyph, and its line stays 1.5 wide there", () => {
  const glyphIn = (style: object): Element | null =>
    render(<StrokeGlyph name="cpu" style={[{ color: "red" }, [style]]} />).container
      .firstElementChild;
  const cases: [object, number][] = [
    [{ width: 16, height: 16 }, 16],
    [{ width: 36 }, 36],
    [{ width: 0 }, 18],
    [{ width: "50%" }, 18],
  ];
  for (const [style, side] of cases) {
    const glyph = glyphIn({ ...style, fontSize: 40 });
    expect(glyph?.getAttribute("width")).toBe(String(side));
    // The stroke width is in units of a 24-unit box, so it has to shrink as the glyph grows: a
    // side of 36 needs 1, since 1 × 36 / 24 = 1.5, and a side of 16 needs 2.25.
    expect((Number(glyph?.getAttribute("stroke-width")) * side) / 24).toBeCloseTo(1.5);
    expect(glyph?.getAttribute("stroke")).toBe("red");
    // The font size of 40 must neither set the side nor reach the SVG.
    expect((glyph as SVGElement).style.fontSize).toBe("");
  }
});

// All four glyphs have a label, but the last three are each hidden in a different way, so one
// image remains. The third shows that hiding wins over `accessible`.
test("a glyph is announced by its label, and not at all when hidden", () => {
  const label = "Server";
  const { getAllByRole } = render(
    <>
      <StrokeGlyph name="cpu" accessibilityLabel={label} />
      <StrokeGlyph name="cpu" accessibilityLabel={label} accessible={false} />
      <StrokeGlyph
        name="cpu"
        accessibilityLabel={label}
        accessible
        importantForAccessibility="no-hide-descendants"
      />
      <ZanvoIcon name="user-shield" accessibilityLabel={label} accessibilityElementsHidden />
    </>,
  );
  expect(getAllByRole("img")).toHaveLength(1);
  const font = render(<OutlineIcon name="save" accessible={false} />).container.firstElementChild;
  expect(font?.getAttribute("aria-hidden")).toBe("true");
});

test("the phone gets native accessibility props", async () => {
  // The order matters: `glyphProps` was already loaded by the imports above, so the module cache
  // is cleared first, then the platform is mocked, and only then is a fresh copy imported.
  // `doMock` affects later imports only, so a static import would keep the browser's behaviour.
  vi.resetModules();
  vi.doMock("@zanvo/zoda/platform/target", () => ({ isNativeBuild: true }));
  const { vectorAccessibility } = await import("./glyphProps");
  const inputs = { accessible: true, accessibilityLabel: "Server" };
  expect(vectorAccessibility(inputs)).toMatchObject(inputs);
  // The hidden glyph must report `accessible: false` although the input says true.
  expect(
    vectorAccessibility({ ...inputs, importantForAccessibility: "no-hide-descendants" }),
  ).toMatchObject({ accessible: false, importantForAccessibility: "no-hide-descendants" });
});
