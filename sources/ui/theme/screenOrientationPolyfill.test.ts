/*
 * Runs the installer against stubbed `window` objects and reads back the orientation on their
 * screen. Importing the module already runs the installer once, so each test stubs `window` first
 * and then calls it again by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { installScreenOrientationPolyfill } from "./screenOrientationPolyfill";

afterEach(() => vi.unstubAllGlobals());

interface PageScreen {
  orientation?: { readonly type: string; readonly angle?: number };
}

test("a missing orientation is derived from the window on each read", () => {
  const page = { screen: {} as PageScreen, innerWidth: 400, innerHeight: 800, orientation: null };
  vi.stubGlobal("window", page);
  installScreenOrientationPolyfill();
  const read = (change: object) => {
    // The changes pile up on one page object. At 900 by 800 the size says landscape; the angle 180
    // then outranks the size and gives portrait, because only 90 and -90 count as landscape.
    Object.assign(page, change);
    return [page.screen.orientation?.type, page.screen.orientation?.angle];
  };
  expect(read({})).toEqual(["portrait-primary", 0]);
  expect(read({ innerWidth: 900 })).toEqual(["landscape-primary", 0]);
  expect(read({ orientation: 180 })).toEqual(["portrait-primary", 180]);
  expect(read({ orientation: -90 })).toEqual(["landscape-primary", -90]);
});

test("an existing orientation is kept, and nothing happens on the phone", () => {
  const own = { type: "landscape-secondary" };
  const screen: PageScreen = { orientation: own };
  vi.stubGlobal("window", { screen });
  installScreenOrientationPolyfill();
  expect(screen.orientation).toBe(own);
  vi.stubGlobal("window", {});
  expect(installScreenOrientationPolyfill).not.toThrow();
});
