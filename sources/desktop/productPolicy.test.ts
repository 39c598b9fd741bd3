/*
 * Checks which products a build offers, which product a route belongs to and which paths are
 * withheld. The policy module works out its profile and flags while it loads, so tests that depend
 * on build settings import a fresh copy under stubbed environment variables. Tests of pure
 * functions use the copy imported at the top and pass profiles or product lists as arguments.
 * After each test the stubs and the module cache are cleared, so no settings leak into the next
 * one.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  applyHostProductPolicy,
  isCanonicalRouteProductAvailable,
  isProductPathAvailable,
  resolveProductAvailability,
  routeProduct,
} from "./productPolicy";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.resetModules();
});

/** Imports the policy module afresh under these build settings. */
async function policyOf(profile: string, runAsPhone: boolean) {
  // Without this reset, the second case in a loop would get the cached module, with the flags of
  // the first.
  vi.resetModules();
  vi.stubEnv("EXPO_PUBLIC_ZANVO_PRODUCT_PROFILE", profile);
  vi.stubEnv("EXPO_PUBLIC_ZANVO_RUN_AS_PHONE", runAsPhone ? "1" : "");
  return import("./productPolicy");
}

/**
 * Lists the names of the enabled flags in key order, so the expected lists must follow the order
 * in which the flags are declared.
 */
const offered = (availability: object) =>
  Object.entries(availability)
    .filter(([, available]) => available)
    .map(([product]) => product);

test("a phone offers Zoda and Shift at most, any other host the whole profile", async () => {
  const cases: [profile: string, phone: boolean, products: string[]][] = [
    ["", true, ["zoda", "shift"]],
    ["development", true, ["zoda", "shift"]],
    ["stable", true, ["zoda"]],
    ["stable", false, ["zoda"]],
    ["", false, ["zoda", "intelligence", "flow", "shift", "studio"]],
  ];
  for (const [profile, phone, products] of cases) {
    const policy = await policyOf(profile, phone);
    // An empty profile name counts as not set, so the module falls back to the manifest's default,
    // "release".
    expect(policy.PRODUCT_PROFILE).toBe(profile || "release");
    expect(offered(policy.PRODUCT_AVAILABILITY), `${profile} ${phone}`).toEqual(products);
  }
  const release = resolveProductAvailability().products;
  expect(applyHostProductPolicy(release, "ios").studio).toBe(false);
  // Identity is checked on purpose: for a host that is not a phone the policy hands back the same
  // object, not a copy.
  expect(applyHostProductPolicy(release, "linux")).toBe(release);
});

test("a build with an unknown profile does not start", async () => {
  // Profile names are case-sensitive. The error is thrown while the module loads, so the import
  // itself rejects.
  await expect(policyOf("Release", false)).rejects.toThrow(
    "Unknown EXPO_PUBLIC_ZANVO_PRODUCT_PROFILE 'Release'. Use release, stable or development.",
  );
  // Every plain object inherits a "constructor" property. The lookup must consider own keys only,
  // or this name would pass as a profile.
  expect(() => resolveProductAvailability("constructor")).toThrow("Unknown");
});

test("the shell offers what the build has and the account is ready for", async () => {
  const phone = await policyOf("", true);
  const ready = { embeddedTarget: false, projectIntelligence: true, flowReady: true };
  // Intelligence and Lines appear although a phone's own flag for them is false, because the
  // project setting alone decides. Flow is ready but still missing, since it also needs the build
  // flag, which a phone turns off.
  expect(phone.offeredShellProducts(ready)).toEqual(["zoda", "intelligence", "lines", "shift"]);
  // An embedded target overrides all the other settings.
  expect(phone.offeredShellProducts({ ...ready, embeddedTarget: true })).toEqual(["zoda"]);
  // Availability follows the build's Intelligence flag, unlike the offered list above, so the two
  // can disagree about Lines.
  expect(phone.isProductAvailable("lines")).toBe(false);

  const browser = await policyOf("", false);
  expect(browser.offeredShellProducts({ ...ready, projectIntelligence: false })).toEqual([
    "zoda",
    "flow",
    "shift",
    "studio",
  ]);
  expect(browser.isProductAvailable("lines")).toBe(true);
  // Marketplace has no flag in the manifest, so even a full release build answers false.
  expect(browser.isProductAvailable("marketplace")).toBe(false);
  expect(browser.isProductAvailable("constructor" as never)).toBe(false);
});

test("a route belongs to one product", () => {
  expect(routeProduct({ type: "studio" })).toBe("studio");
  expect(routeProduct({ type: "develop" })).toBe("intelligence");
  expect(routeProduct({ type: "project", section: "intelligence" })).toBe("intelligence");
  expect(routeProduct({ type: "project", section: "overview" })).toBe("zoda");
  // A new session counts as Intelligence only when it is tied to a work item; without one it
  // belongs to Zoda.
  expect(routeProduct({ type: "workspace-new-session", workItemId: "w1" })).toBe("intelligence");
  expect(routeProduct({ type: "workspace-new-session" })).toBe("zoda");
  expect(routeProduct(null)).toBe("zoda");
  // A missing route is unavailable even though `routeProduct` maps it to Zoda and Zoda is offered.
  expect(isCanonicalRouteProductAvailable(null, ["zoda"])).toBe(false);
  expect(isCanonicalRouteProductAvailable({ type: "session" }, ["zoda"])).toBe(true);
});

test("the workflow designer's own paths are withheld", () => {
  const { products: stable } = resolveProductAvailability("stable");
  const { products: release } = resolveProductAvailability("release");
  // The query is cut off first, which leaves "/workflow-creator//", and then the trailing slashes
  // go. The rest matches exactly, and stable has no Flow.
  expect(isProductPathAvailable("/workflow-creator//?tab=a", stable)).toBe(false);
  expect(isProductPathAvailable("/workflow-creator", release)).toBe(true);
  expect(isProductPathAvailable("/workflow-creator/a", stable)).toBe(true);
  // This path is refused even in a release build, where Flow is on.
  expect(isProductPathAvailable("/demo/workflow-designer#a", release)).toBe(false);
  expect(isProductPathAvailable("/", stable)).toBe(true);
});
