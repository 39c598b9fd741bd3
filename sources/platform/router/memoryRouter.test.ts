/*
 * Checks the memory router's way back: visited paths return newest first, and reaching the start
 * ends the trail.
 */
import { expect, test } from "vitest";
import { createMemoryRouter } from "./memoryRouter";

test("back retraces the way to a page, but never leads away from the start", () => {
  const router = createMemoryRouter();
  const back = () => [router.back(), router.getSnapshot()];
  router.push("/sessions/a");
  router.push("/sessions/b");
  expect([back(), back(), back()]).toEqual([
    [true, "/sessions/a"],
    [true, "/"],
    [false, "/"],
  ]);

  // Both ways of going to "/" must empty the list, so `back` finds nothing and the path stays.
  for (const go of [router.push, router.replace]) {
    router.push("/sessions/a");
    go("/");
    expect(back()).toEqual([false, "/"]);
  }
});
