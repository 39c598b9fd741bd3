/*
 * Checks the preview parser against the link builder and against addresses it has to refuse. The
 * `parse` helper supplies a local development browser, and a case overrides only the part it is
 * about.
 */
import { expect, test } from "vitest";
import { controlsReferenceHref, parseControlsReferencePreview } from "./controlsReferencePreview";

const parse = (address: string, place = {}) => {
  // The base only completes relative addresses; the host under test comes from `hostname` below,
  // which `place` can override.
  const { pathname, search } = new URL(address, "http://localhost");
  return parseControlsReferencePreview({
    dev: true,
    platform: "web",
    hostname: "localhost",
    pathname,
    search,
    ...place,
  });
};

test("an address made for a view opens that view", () => {
  const address = controlsReferenceHref("develop", "light", "blue");
  expect(address).toBe(
    "/develop/projects/ui-fixture-project/planning?controlsPreview=1&theme=light&accent=blue&workItemId=task-sync",
  );
  // The work item is required in the address but is not part of the result.
  expect(parse(address)).toEqual({ view: "develop", theme: "light", accent: "blue" });
  expect(parse("/?controlsPreview=1&scenario=overview-usage")).toEqual({
    view: "zoda",
    theme: "dark",
    accent: "yellow",
    scenario: "overview-usage",
  });
});

// Each address breaks a single rule, so a failing case points to the check that let it through.
test.each([
  ["no preview asked for", "/"],
  ["another page", "/settings?controlsPreview=1"],
  ["a repeated parameter", "/?controlsPreview=1&theme=dark&theme=dark"],
  ["an unknown parameter", "/?controlsPreview=1&zoom=2"],
  ["an accent in the wrong case", "/?controlsPreview=1&accent=Blue"],
  ["an empty theme", "/?controlsPreview=1&theme="],
  ["an unknown scenario", "/?controlsPreview=1&scenario=other"],
  [
    "a view without its work item",
    "/develop/projects/ui-fixture-project/planning?controlsPreview=1",
  ],
  ["a scenario on another view", "/shift/services?controlsPreview=1&scenario=overview-usage"],
])("%s gives no preview", (_, address) => {
  expect(parse(address)).toBeNull();
});

// The same address gives a preview with the helper's defaults, so the one override is what makes
// the result null.
test.each([{ dev: false }, { platform: "unknown" }, { hostname: "zanvo.example" }])(
  "only a developer's own browser has previews: %j",
  (place) => {
    expect(parse("/?controlsPreview=1", place)).toBeNull();
  },
);
