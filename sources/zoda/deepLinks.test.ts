/*
 * Exercises the way from a link text to an opened page. Fixed tables pin which texts become an app
 * path and which give null, and a seeded random run looks for texts that slip past those rules.
 * The last tests cover who receives an accepted path: a registered navigator, the caller's
 * function or the system. Navigators are shared module state, so a test that registers one has to
 * remove it again for the tests after it.
 */
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { seededRandom } from "@zanvo/zoda/testing/seededRandom";
import { expect, test, vi } from "vitest";
import { parseCanonicalRoutePath } from "./appRoutes/parser/parseRoute";
import {
  canonicalAppPathFromDeepLink,
  openCanonicalAppDeepLink,
  registerAppDeepLinkNavigator,
} from "./deepLinks";

// Vitest moves this call above the imports, so the opener gets the mock and no real link is
// opened.
vi.mock("@zanvo/zoda/platform/links", () => ({ openExternalLink: vi.fn() }));

// The scheme may have any case, and what follows "//" becomes the first path segment. Surrounding
// spaces are dropped, while query and fragment stay as written.
test.each([
  [" /sessions/s1 ", "/sessions/s1"],
  ["ZANVOCODE://sessions/s1", "/sessions/s1"],
  ["zanvocode:///sessions/s1#m", "/sessions/s1#m"],
  ["zanvocode://", "/"],
  [
    "zanvocode://manager/services?service=external%3Atracker",
    "/manager/services?service=external%3Atracker",
  ],
  ["/manager/machine-setup?machine=m-1", "/manager/machine-setup?machine=m-1"],
])("%s is accepted as %s", (link, path) => {
  expect(canonicalAppPathFromDeepLink(link)).toBe(path);
});

test.each([
  7,
  " ",
  "/sessions/\ud800",
  "zanvocode:sessions/s1",
  "zanvocode://me@sessions/s1",
  "zanvocode://sessions:8080/s1",
  "https://app.test/sessions/s1",
  "//evil.test/",
  "/manager/backups",
  "/manager/diagnostics#top",
  "/manager/machines?setup=m",
  "/manager/machine-setup?machine=m&next=x",
  "/manager/connected-services/../backups",
  "/manager/services?service=external:tracker&next=x",
  `/manager/services?service=package:${"a".repeat(33)}`,
  "other://sessions/s1",
  "/manager/services?service=External:tracker",
  "/lines/../manager/backups",
  "/develop/%2e%2E/demo",
  "/lines/..\\manager\\backups",
  "/lines/.\t./manager/backups",
])("%j is refused", (link) => {
  expect(canonicalAppPathFromDeepLink(link)).toBeNull();
});

test("no text makes the opener throw or reach a page outside the allowlist", async () => {
  // A fixed seed makes every run build the same links, so a failure can be repeated.
  const random = seededRandom(105);
  const starts = [
    "/",
    "/lines/",
    "/develop/",
    "/develop/projects/p/",
    "/studio/projects/",
    "/sessions/",
    "zanvocode://",
    "zanvocode:///lines/",
  ];
  const pieces = [
    "/",
    "/",
    "..",
    "../",
    "%2e",
    ".",
    "\\",
    "\t",
    "\n",
    " ",
    "?",
    "#",
    "%",
    "@",
    ":",
    "\ud800",
    "\0",
    "manager",
    "/manager/backups",
    "demo",
    "p",
    "__proto__",
  ];
  const opened: string[] = [];
  for (let round = 0; round < 20_000; round += 1) {
    const link =
      random.pick(starts) +
      Array.from({ length: random.below(7) }, () => random.pick(pieces)).join("");
    // The result is ignored on purpose: the parser only has to return without throwing, even for
    // an unpaired surrogate or a stray "%".
    parseCanonicalRoutePath(link);
    await openCanonicalAppDeepLink(link, (path) => opened.push(path));
  }
  // Keeps the check below from passing merely because nearly every link was refused.
  expect(opened.length).toBeGreaterThan(1000);
  // Resolves each opened path as a URL parser would. A different origin, or another route type
  // than the path itself has, means that the text was read in two ways.
  const escaped = opened.filter((path) => {
    const { origin, pathname } = new URL(path, "https://app.test");
    return (
      origin !== "https://app.test" ||
      parseCanonicalRoutePath(pathname)?.type !== parseCanonicalRoutePath(path)?.type
    );
  });
  expect(escaped).toEqual([]);
});

test("manager links go to the latest registered navigator, all others to the caller", async () => {
  const [older, newer, navigate] = [vi.fn(), vi.fn(), vi.fn()];
  const removeOlder = registerAppDeepLinkNavigator(older);
  const removeNewer = registerAppDeepLinkNavigator(newer);
  // Removing the older navigator must leave the newer one registered, so removal may not simply
  // clear the current one.
  removeOlder();
  await openCanonicalAppDeepLink("/manager/connected-services?connection=c", navigate);
  await openCanonicalAppDeepLink("/sessions/s1", navigate);
  removeNewer();
  await openCanonicalAppDeepLink("/manager/services", navigate);
  expect(older).not.toHaveBeenCalled();
  expect(newer.mock.calls).toEqual([["/manager/connected-services?connection=c"]]);
  expect(navigate.mock.calls).toEqual([["/sessions/s1"], ["/manager/services"]]);
});

test("without a navigator the system opens the link, and any failure gives false", async () => {
  expect(await openCanonicalAppDeepLink("/manager/diagnostics")).toBe(true);
  expect(openExternalLink).toHaveBeenCalledWith("zanvocode:///manager/diagnostics");
  // Rejects one call only, so the mock works normally again afterwards.
  vi.mocked(openExternalLink).mockRejectedValueOnce(new Error("No handler."));
  expect(await openCanonicalAppDeepLink("/")).toBe(false);
  expect(
    await openCanonicalAppDeepLink("/", () => {
      throw new Error("Not mounted.");
    }),
  ).toBe(false);
});
