/*
 * Renders brand marks into a DOM and checks the SVG attributes that come out, then checks how a
 * brand is chosen, by context and by path. The expected colours and widths are written out as
 * literals, so a change to the constants of the mark has to be repeated here.
 */
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { AppBrandContext, AppBrandMark, useAppBrand } from "./brandMark";
import { appBrandForPath, productMarks } from "./productMarks";

function CurrentBrand() {
  return productMarks[useAppBrand()].name;
}

/**
 * Values come in document order, with null for an element that lacks the attribute.
 */
function attributes(container: HTMLElement, tag: string, name: string) {
  return [...container.querySelectorAll(tag)].map((element) => element.getAttribute(name));
}

test("two marks on one screen keep their own gradients", () => {
  const { container } = render(
    <>
      <AppBrandMark app="zoda" size={24} testID="first" />
      <AppBrandMark app="zoda" size={24} layer="aura" />
    </>,
  );
  const gradients = attributes(container, "linearGradient", "id");
  // Two marks with two strokes each need four distinct ids. A shared id would shrink the set.
  expect(new Set(gradients).size).toBe(4);
  expect(attributes(container, "path", "stroke")).toEqual(gradients.map((id) => `url(#${id})`));
  // Each mark has two paths, so the third width is the first stroke of the aura.
  const [width = 0, , auraWidth] = attributes(container, "path", "stroke-width").map(Number);
  expect(auraWidth).toBeCloseTo(width * 1.6);
  expect(container.querySelector("[data-testid=first]")?.getAttribute("aria-hidden")).toBe("true");
});

test("a tint replaces the colours of a mark, and never those of its core", () => {
  const { container, rerender } = render(
    <AppBrandMark app="marketplace" size={24} tint="#123456" />,
  );
  // A function, so that the colours are read again after the rerender.
  const colors = () =>
    new Set([
      ...attributes(container, "path", "stroke"),
      ...attributes(container, "circle", "fill"),
    ]);
  expect(colors()).toEqual(new Set(["#123456"]));
  expect(container.querySelector("linearGradient")).toBeNull();
  rerender(<AppBrandMark app="marketplace" size={24} tint="#123456" layer="core" />);
  expect(colors()).toEqual(new Set(["#F5FBFF"]));
  expect(new Set(attributes(container, "path", "stroke-width"))).toEqual(new Set(["12"]));
});

test("a screen takes its brand from the nearest provider", () => {
  const { container } = render(
    <>
      <CurrentBrand />
      <AppBrandContext value="line">
        <CurrentBrand />
      </AppBrandContext>
    </>,
  );
  // "Zoda" comes from the context's default, outside any provider, and "Lines" from the provider.
  expect(container.textContent).toBe("ZodaLines");
});

test("a path selects the brand of its product", () => {
  // Near misses matter here: "/developer" and "/project/p1/intelligence" resemble product paths
  // but fall back to "zoda".
  const brands: Record<string, string> = {
    "/develop": "develop",
    "/intelligence/plans": "develop",
    "/projects/p1/intelligence/work-items/w1": "develop",
    "/project/p1/intelligence": "zoda",
    "/developer": "zoda",
    "/workflow-creator": "flow",
    "/status-companion/today": "shift",
    "/studio/": "studio",
    "/lines": "line",
    "/marketplace/apps": "marketplace",
    "/qa": "zoda",
    "": "zoda",
  };
  for (const [path, brand] of Object.entries(brands)) expect(appBrandForPath(path)).toBe(brand);
});
