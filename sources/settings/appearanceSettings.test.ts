/*
 * Checks that unknown ids resolve to a default, that the guards accept known strings only, and
 * that web font addresses are built as expected.
 */
import { expect, test } from "vitest";
import {
  FONT_PRESETS,
  fontPresetById,
  isFontPresetId,
  isUiScaleId,
  uiScaleById,
} from "./appearanceSettings";

test("an unknown id falls back to the default", () => {
  // Ids are compared exactly, so the capital in "Geist" makes it unknown too.
  expect(["inter", "Geist", ""].map((id) => fontPresetById(id).id)).toEqual([
    "inter",
    "geist",
    "geist",
  ]);
  expect(["125", "105"].map((id) => uiScaleById(id).id)).toEqual(["125", "100"]);
  expect([isFontPresetId("plex"), isFontPresetId(1), isUiScaleId("100"), isUiScaleId(100)]).toEqual(
    [true, false, true, false],
  );
});

test("a preset asks the font service for its own families and weights", () => {
  const addresses = FONT_PRESETS.flatMap(({ webfont }) => (webfont ? [new URL(webfont)] : []));
  expect(addresses.map(({ pathname }) => pathname)).toEqual(["/css2", "/css2", "/css2", "/css2"]);
  // Inter is the first preset in the list that has a web font.
  expect(addresses[0]?.search).toBe(
    "?family=Inter:wght@400;600&family=JetBrains+Mono:wght@400;600&display=swap",
  );
});
