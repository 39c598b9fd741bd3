/*
 * Checks how versions are validated, which version each kind of client reports, what the label
 * hook shows while and after it asks the desktop server, and how addresses and platforms are
 * classified. The tests steer the code through in-memory app settings, a replaced update engine, a
 * mocked client target and stubbed globals. The desktop version is module state that outlives a
 * test, so it is cleared after each one.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { appConfig } from "@zanvo/zoda/platform/appConfig/index.memory";
import { clientTarget } from "@zanvo/zoda/platform/target";
import {
  setMemoryUpdateEngine,
  type UpdateEngine,
} from "@zanvo/zoda/platform/updates/updateEngine.memory";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  appPlatform,
  appVersion,
  installedAppVersion,
  isLoopbackServerUrl,
  setDesktopProductVersionSnapshot,
  startupVersionLabel,
  useAppVersionLabel,
} from "./appVersion";

// Only `clientTarget` is replaced, with "phone" as its default. The rest of the module stays real,
// so the desktop tests switch the shell on through the `__TAURI__` global.
vi.mock("@zanvo/zoda/platform/target", async (load) => ({
  ...(await load<object>()),
  clientTarget: vi.fn(() => "phone"),
}));

const LOCAL = "http://127.0.0.1:13040";

/**
 * Leaving out `downloaded` means that the UI embedded in the app is running, so its version is the
 * native one. Passing it simulates a UI that was downloaded later and has its own release version.
 */
function runUi(native: string, downloaded?: string): void {
  appConfig.nativeVersion = native;
  appConfig.product = { productReleaseVersion: downloaded };
  setMemoryUpdateEngine({ isEmbeddedLaunch: downloaded === undefined } as UpdateEngine);
}

afterEach(() => {
  vi.unstubAllGlobals();
  setDesktopProductVersionSnapshot(null);
});

// The last row is well formed but has 6 + 123 = 129 characters, one more than the limit of 128.
test.each([
  ["1.2.3", true],
  ["1.2.3.4", true],
  ["1.2.3-beta.1", true],
  ["1.2.3+local", true],
  ["1.2", false],
  ["1.2.3.0", false],
  ["v1.2.3", false],
  ["1.2.3 ", false],
  ["1.2.3-", false],
  [`1.2.3-${"x".repeat(123)}`, false],
])("%j is a version: %s", (text, isVersion) => {
  runUi(text);
  expect(installedAppVersion()).toBe(isVersion ? text : "unknown");
});

test("the start-up label adds the downloaded UI's version if it differs from the app's", () => {
  runUi("2.0.0");
  expect(startupVersionLabel()).toBe("2.0.0");
  runUi("2.0.0", "2.1.0");
  expect(startupVersionLabel()).toBe("2.0.0 · UI 2.1.0");
  runUi("2.0.0", "2.0.0");
  expect(startupVersionLabel()).toBe("2.0.0");
  // "none" is no valid version, so the app's part becomes "unknown", while the downloaded UI still
  // reports its own.
  runUi("none", "2.1.0");
  expect(startupVersionLabel()).toBe("unknown · UI 2.1.0");
});

test("a browser reports the release version, as it has no installed app", () => {
  runUi("2.0.0");
  appConfig.product = { productReleaseVersion: "2.1.0" };
  // The launch still counts as embedded, so only the target decides here. The value is used up by
  // the single `clientTarget` call that `appVersion` leads to.
  vi.mocked(clientTarget).mockReturnValueOnce("browser");
  expect(appVersion()).toBe("2.1.0");
});

describe("the version label", () => {
  const respondWith = (respond: () => Response) => {
    const request = vi.fn(async (_address: string) => respond());
    vi.stubGlobal("fetch", request);
    return request;
  };
  const label = (options?: Parameters<typeof useAppVersionLabel>[0]) =>
    renderHook(useAppVersionLabel, { initialProps: options }).result;

  test("prefers an explicitly passed version", () => {
    runUi("2.0.0");
    expect(label({ version: " 1.0.0 " }).current).toBe("v1.0.0");
    // After trimming, "unknown" counts as no version given, so the label falls back to the running
    // UI's version.
    expect(label({ version: " unknown " }).current).toBe("v2.0.0");
    runUi("none");
    expect(label().current).toBe("Version unavailable");
  });

  describe("in the desktop shell", () => {
    beforeEach(() => vi.stubGlobal("__TAURI__", {}));

    // The last two rows fail differently: an error status yields a null status, while the HTML
    // body makes `json()` reject.
    test.each([
      ["v3.4.5", () => Response.json({ packaged: true, currentVersion: "3.4.5" })],
      ["Development build", () => Response.json({ packaged: false, currentVersion: "3.4.5" })],
      ["Version unavailable", () => new Response("{}", { status: 500 })],
      ["Version unavailable", () => new Response("<html>")],
    ])("is %j according to the local server", async (text, respond) => {
      const request = respondWith(respond);
      const shown = label({ desktopServerUrl: `${LOCAL}/` });
      expect(shown.current).toBe("Checking version…");
      await waitFor(() => expect(shown.current).toBe(text));
      expect(request.mock.lastCall?.[0]).toBe(`${LOCAL}/v1/desktop/update-status`);
    });

    test("never queries a remote server, and forgets the version after a failed request", async () => {
      const request = respondWith(() => Response.json({ packaged: true, currentVersion: "3.4.5" }));
      const remote = label({ desktopServerUrl: "https://zanvo.example" });
      await waitFor(() => expect(remote.current).toBe("Version unavailable"));
      expect(request).not.toHaveBeenCalled();

      // The remembered version shows at once, as the hook falls back to it until loading ends.
      // Loading then finds no packaged local release, which clears it for `appVersion` too.
      setDesktopProductVersionSnapshot("3.4.5");
      const shown = label();
      expect(shown.current).toBe("v3.4.5");
      await waitFor(() => expect(shown.current).toBe("Version unavailable"));
      expect(appVersion()).toBe("unknown");
    });
  });
});

// The whole 127.x.x.x range counts as local. The last row fails because an address without a
// scheme does not parse as a URL.
test.each([
  ["http://127.10.0.1:8080", true],
  ["https://cell.localhost", true],
  ["http://[::1]:13040", true],
  ["ftp://127.0.0.1", false],
  ["http://128.0.0.1", false],
  ["http://localhost.example", false],
  ["127.0.0.1", false],
])("%s is on this computer: %s", (serverUrl, isLoopback) => {
  expect(isLoopbackServerUrl(serverUrl)).toBe(isLoopback);
});

// The rows cover overlapping names: Android alongside "Linux", and "Darwin", which contains "win".
// Text that matches no system gives "web", and no text at all gives "unknown".
test.each([
  ["Mozilla/5.0 (Linux; Android 14)", "Linux armv8l", "android"],
  ["Mozilla/5.0 (iPhone)", "", "ios"],
  ["Mozilla/5.0 (Windows NT 10.0)", "Win32", "windows"],
  ["Mozilla/5.0 (Macintosh)", "MacIntel", "macos"],
  ["", "Darwin", "macos"],
  ["Mozilla/5.0 (X11; CrOS)", "", "web"],
  ["", "", "unknown"],
])("the platform of %j with %j is %s", (userAgent, platform, name) => {
  vi.stubGlobal("navigator", { userAgent, platform });
  expect(appPlatform()).toBe(name);
});
