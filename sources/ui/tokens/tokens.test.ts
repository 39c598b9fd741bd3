/*
 * Checks the size tokens on a simulated phone and desktop, and the colour helpers by themselves.
 * Density is decided on import, so `tokensOn` clears the module cache, installs a fake window and
 * only then imports the token modules. Only the colour modules are imported statically, since they
 * don't depend on the device.
 */
import { afterEach, expect, test, vi } from "vitest";
import { withAlpha } from "./colorConstants";
import { mixHex } from "./colorMix";

afterEach(() => vi.doUnmock("@zanvo/zoda/platform/windowSize"));

/** Sizes are fixed when their modules load, so each device loads them afresh. */
async function tokensOn(device: "phone" | "desktop") {
  // Without this, a second call would get the cached modules with the first device's sizes.
  vi.resetModules();
  // Unlike `vi.mock`, `vi.doMock` is not hoisted, so the factory can use `device`. It affects
  // later imports only and must precede those below.
  vi.doMock("@zanvo/zoda/platform/windowSize", () => ({
    // Both devices share this small screen, so on the web platform the pointer alone tells them
    // apart.
    screenSize: () => ({ width: 390, height: 844 }),
    hasCoarsePointer: () => device === "phone",
  }));
  return {
    ...(await import("./phoneDensity")),
    ...(await import("./typeScale")),
    control: await import("./controlMetrics"),
    kit: await import("./kitMetrics"),
  };
}

test("a touch screen with a short side under 600 is a phone", async () => {
  const { detectPhoneDensity } = await tokensOn("desktop");
  // The columns are platform, screen, coarse pointer and expected answer. The 599 and 600 cases
  // pin the limit as exclusive.
  const cases: [string, { width: number; height: number } | null, boolean, boolean][] = [
    ["android", { width: 1000, height: 599 }, false, true],
    ["android", { width: 600, height: 1000 }, false, false],
    ["android", { width: 0, height: 0 }, false, false],
    ["android", null, false, false],
    ["web", { width: 390, height: 844 }, false, false],
    ["web", { width: 390, height: 844 }, true, true],
    ["windows", { width: 390, height: 844 }, true, false],
  ];
  for (const [platform, screen, coarse, phone] of cases) {
    expect(detectPhoneDensity(platform, screen, coarse), `${platform} ${coarse}`).toBe(phone);
  }
});

test("sizes grow on phones", async () => {
  const phone = await tokensOn("phone");
  // Text grows by 2 up to size 15, by 1 up to 20 and not beyond, so 15 ends up larger than 15.5.
  expect([12, 15, 15.5, 16, 20, 20.5, 28].map(phone.textSize)).toEqual([
    14, 17, 16.5, 17, 21, 20.5, 28,
  ]);
  expect([10, 14, 16, 18, 19, 20, 32].map(phone.iconSize)).toEqual([13, 18, 20, 23, 24, 24, 32]);
  expect([phone.touchHeight(30), phone.touchHeight(60), phone.touchHeight(24, 44)]).toEqual([
    48, 60, 44,
  ]);
  // Size 28 lacks 16 of the 44 units, so each side needs 8, which beats the given 4. A result of 0
  // becomes undefined.
  expect(
    [[40], [28, 4], [43], [50, 6], [44], [50]].map(([size, slop]) =>
      phone.touchHitSlop(size as number, slop),
    ),
  ).toEqual([2, 8, 1, 6, undefined, undefined]);
  expect(phone.Typography.text()).toEqual({ fontFamily: "sans-serif", fontSize: 16 });
  expect(phone.control.CONTROL_HEIGHT).toEqual({ sm: 44, md: 48 });
  expect(phone.kit.CONTROL_HEIGHT).toEqual({ sm: 44, md: 48 });
  expect(phone.control.HEADER_ACTION_BUTTON).toMatchObject({ height: 44, paddingX: 16 });
});

test("sizes stay as they are elsewhere", async () => {
  const desktop = await tokensOn("desktop");
  expect([desktop.textSize(12), desktop.iconSize(14), desktop.touchHeight(30)]).toEqual([
    12, 14, 30,
  ]);
  expect([desktop.touchHitSlop(28), desktop.touchHitSlop(28, 4)]).toEqual([undefined, 4]);
  expect(desktop.Typography.text(12, "semiBold")).toEqual({
    fontFamily: "sans-serif",
    fontSize: 12,
    fontWeight: "600",
  });
  expect(desktop.Typography.mono("italic")).toEqual({
    fontFamily: "monospace",
    fontStyle: "italic",
  });
  expect(desktop.control.CONTROL_HEIGHT).toEqual({ sm: 24, md: 32 });
  expect(desktop.kit.CONTROL_HEIGHT).toEqual({ sm: 28, md: 36 });
});

test("colours mix and turn translucent", () => {
  // Halfway is 127.5, which rounds to 128, or 80 in hex.
  expect(mixHex("#000000", "#ffffff", 0.5)).toBe("#808080");
  expect(mixHex("#0a0b0c", "#ffffff", 0)).toBe("#0A0B0C");
  expect(withAlpha("#112233", 0.5)).toBe("rgba(17, 34, 51, 0.5)");
  expect(withAlpha("#123", 0.5)).toBe("#123");
  expect(withAlpha("rgba(1,2,3,0.4)", 0.5)).toBe("rgba(1,2,3,0.4)");
});
