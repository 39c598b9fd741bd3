/*
 * Drives the artwork loader against a test host whose answers each test supplies. The shared file
 * record is valid as it stands, so each refusal case changes only what its check looks at. Fake
 * timers let the failure test cross the one-minute limit without waiting.
 */
import { createHash } from "node:crypto";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BUILTIN_PROVIDER_FAMILIES } from "../builtinFamilies";
import { currentArtworkScope, loadVerifiedArtwork } from "./artworkLoader";

const SVG = "<svg/>";
const hex = createHash("sha256").update(SVG).digest("hex");
const file = {
  path: "mark.svg",
  mediaType: "image/svg+xml",
  digest: `sha256:${hex}`,
  url: `/v1/llm/provider-family-assets/${hex}`,
};

/**
 * The mixed case and the charset parameter show that the media type is normalised before it is
 * compared.
 */
const svgResponse = (body = SVG) =>
  new Response(body, { headers: { "content-type": "Image/SVG+xml; charset=utf-8" } });
/**
 * The scope is read at every call, so a test has to set its host before it loads.
 */
const load = (changes: object = {}) =>
  loadVerifiedArtwork("pkg.a", { ...file, ...changes }, currentArtworkScope());

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a file is requested once for each account", async () => {
  const answer = vi.fn(() => svgResponse());
  setTestHost({ answer });
  // Both calls start before either finishes, so they share one pending load; the second account
  // then adds the other request.
  expect(await Promise.all([load(), load()])).toEqual([SVG, SVG]);
  setTestHost({ answer, accountId: "account-2" });
  await load();
  expect(answer).toHaveBeenCalledTimes(2);
});

// Among the edge cases, 262,145 bytes is one over the SVG limit, and "constructor" is a name that
// plain objects inherit. In the digest case the address agrees with the digest, so only the check
// of the digest's form can refuse it.
test.each<[object, () => Response, string]>([
  [{}, () => svgResponse("<svg />"), "failed digest verification"],
  [{}, () => svgResponse(""), "empty or too large"],
  [{}, () => svgResponse("x".repeat(262_145)), "exceeded the size limit"],
  [{}, () => new Response(SVG), "media type did not match"],
  [{}, () => new Response(null, { status: 404 }), "request failed (404)"],
  [{ url: "/v1/kv" }, svgResponse, "outside the authenticated asset route"],
  [{ url: `${file.url}/../../../kv` }, svgResponse, "outside the authenticated asset route"],
  [
    { digest: "sha256:../../kv", url: "/v1/llm/provider-family-assets/../../kv" },
    svgResponse,
    "Invalid provider branding digest.",
  ],
  [{ url: `data:image/svg+xml;base64,${btoa(SVG)}` }, svgResponse, "Only host built-ins"],
  [{ mediaType: "constructor" }, svgResponse, "Unsupported provider branding media type"],
])("refusal %#: %j", async (changes, respond, message) => {
  setTestHost({ answer: () => respond() });
  await expect(load(changes)).rejects.toThrow(message);
});

test("a failure is remembered for a minute", async () => {
  // Only the first answer is bad, so the second rejection must come from the remembered failure.
  setTestHost({ answer: vi.fn(() => svgResponse()).mockReturnValueOnce(svgResponse("bad")) });
  await expect(load()).rejects.toThrow();
  vi.advanceTimersByTime(59_999);
  await expect(load()).rejects.toThrow();
  vi.advanceTimersByTime(1);
  expect(await load()).toBe(SVG);
});

// The colour file has to come back as exactly the address it was declared with, so its base64 must
// survive decoding and encoding unchanged.
test.each(BUILTIN_PROVIDER_FAMILIES)(
  "the inline artwork of $id matches its digests",
  async ({ extensionId, branding }) => {
    expect(await loadVerifiedArtwork(extensionId, branding.monochromeSvg, "test")).toMatch(
      /^<svg /,
    );
    expect(await loadVerifiedArtwork(extensionId, branding.colorPng, "test")).toBe(
      branding.colorPng.url,
    );
  },
);
