/*
 * Runs the reload against an in-memory bridge and engine that write into one shared list, so the
 * tests can check the order of native calls as well as their arguments. Each run installs both
 * afresh, and the test picks how the engine's reload ends. The last test ties the embedded picture
 * to the PNG asset.
 */
import { readFile } from "node:fs/promises";
import {
  memoryMobileUpdatesBridge,
  setMemoryMobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import {
  type ReloadScreen,
  setMemoryUpdateEngine,
} from "@zanvo/zoda/platform/updates/updateEngine.memory";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { expect, test } from "vitest";
import { reloadIntoDownloadedUpdate } from "./reloadScreen";
import { STARTUP_MARK_IMAGE } from "./startupArtwork";

const reloadScreen: ReloadScreen = { backgroundColor: ZODA_THEME.background, fade: true };

/** Runs a reload with the given outcome and returns the native calls in order. */
async function reload(bridge: object, outcome: () => Promise<void>): Promise<unknown[]> {
  const calls: unknown[] = [];
  // `bridge` is spread last, so a test names just the methods it changes, and those win over the
  // defaults.
  setMemoryMobileUpdatesBridge({
    ...memoryMobileUpdatesBridge,
    hideUpdateReloadScreen: () => calls.push("hide"),
    ...bridge,
  });
  setMemoryUpdateEngine({
    reload(screen: ReloadScreen) {
      calls.push(screen);
      return outcome();
    },
  } as Parameters<typeof setMemoryUpdateEngine>[0]);
  // A rejection becomes the last entry, so "hide" before the message shows that the screen went
  // away before the caller got the error.
  await reloadIntoDownloadedUpdate().catch((error: Error) => calls.push(error.message));
  return calls;
}

const fail = async (): Promise<void> => {
  throw new Error("The engine is busy.");
};

test("the native reload screen stays up during the reload and is hidden if it fails", async () => {
  const shown: unknown[] = [];
  const bridge = {
    showUpdateReloadScreen: async (...screen: unknown[]) => {
      shown.push(screen);
      return true;
    },
  };
  expect(await reload(bridge, async () => undefined)).toEqual([reloadScreen]);
  expect(shown).toEqual([[ZODA_THEME.background, STARTUP_MARK_IMAGE, 176]]);
  expect(await reload(bridge, fail)).toEqual([reloadScreen, "hide", "The engine is busy."]);
});

test.each([
  ["is missing", {}],
  ["fails", { showUpdateReloadScreen: fail }],
  ["answers nothing", { showUpdateReloadScreen: async () => undefined }],
])("the reload runs without the native reload screen when that %s", async (_what, bridge) => {
  // The reload has to fail here: a screen counted as shown would then add "hide" to the list.
  expect(await reload(bridge, fail)).toEqual([reloadScreen, "The engine is busy."]);
});

test("the reload screen shows the picture that the setup screens show", async () => {
  const picture = await readFile(new URL("../assets/images/zanvo-mark.png", import.meta.url));
  expect(STARTUP_MARK_IMAGE).toBe(`data:image/png;base64,${picture.toString("base64")}`);
  // A PNG header holds the width at byte 16 and the height at byte 20, both big-endian. 528 is 3 ×
  // 176, the size passed to the native screen.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([528, 528]);
});
