/*
 * Pins which links open the demo: blanks around one are ignored, but a trailing slash, query or
 * capitals refuse it.
 */
import { expect, test } from "vitest";
import { isExploreDemoDeepLink } from "./exploreDemoDeepLink";

test.each([
  ["zanvocode:///review-demo", true],
  [" zanvocode://review-demo\n", true],
  ["zanvocode:///review-demo/", false],
  ["zanvocode:///review-demo?x=1", false],
  ["ZANVOCODE:///review-demo", false],
  [null, false],
])("%j opens the demo: %s", (link, opens) => {
  expect(isExploreDemoDeepLink(link)).toBe(opens);
});
