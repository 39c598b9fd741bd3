/*
 * Checks which source is chosen for a mobile UI from the server's capabilities, which product
 * versions map to a published release, and which message an outdated server produces.
 */
import { expect, test } from "vitest";
import {
  publishedMobileUiVersionFor,
  selectMobileUiDeliverySource,
} from "./mobileUiDeliverySource";

// Build metadata after the plus sign is cut off, except that "+local" marks a build with no
// release. A fourth number is accepted as 10 but not as 0.
test.each([
  ["1.4.2", "1.4.2"],
  ["1.4.2+build.7", "1.4.2"],
  ["1.4.2.10-rc.1", "1.4.2.10-rc.1"],
  ["1.4.2+local", null],
  ["1.4.2.0", null],
  ["1.4", null],
  ["v1.4.2", null],
  ["", null],
  [undefined, null],
])("the computer's version %j goes with the published release %j", (version, published) => {
  expect(publishedMobileUiVersionFor(version)).toBe(published);
});

test("the source is the computer itself, else its published release, else none", () => {
  const select = (canServeMobileUi: boolean, productVersion?: string) =>
    selectMobileUiDeliverySource({
      capabilities: { mobileUiApiVersion: 1, canServeMobileUi, productVersion },
      runHere: false,
    });
  expect(select(true)).toBe("paired-backend");
  expect(select(false, "1.4.2")).toBe("published-feed");
  expect(select(false, "1.4.2+local")).toBe("none");
  expect(select(false)).toBe("none");
});

// A newer API version is refused just like a missing one. Run here also refuses a server that
// offers to serve the UI itself.
test.each([
  [false, undefined, true, "Update Zanvo on your computer, then open it here again."],
  [false, 2, true, "Update Zanvo on your computer, then open it here again."],
  [false, 1, undefined, "Update Zanvo on your computer, then open it here again."],
  [true, 1, true, "Update Zanvo Android Service from Google Play"],
  [true, 1, undefined, "Update Zanvo Android Service from Google Play"],
])(
  "an outdated server is reported (Run here %s, API %s, serves %s)",
  (runHere, api, serves, message) => {
    const capabilities = { mobileUiApiVersion: api, canServeMobileUi: serves };
    expect(() => selectMobileUiDeliverySource({ capabilities, runHere })).toThrow(message);
  },
);
