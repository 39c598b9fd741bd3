/*
 * Lets the announcing and the following side of the broadcast meet within one window.
 */
import { expect, test } from "vitest";
import {
  announceDeviceActiveProfile,
  subscribeDeviceActiveProfile,
} from "./deviceActiveProfileChannel";

test("a follower receives an announced profile, and no empty one", async () => {
  const heard = new Promise((resolve) => {
    const unsubscribe = subscribeDeviceActiveProfile((profileId) => {
      unsubscribe();
      resolve(profileId);
    });
  });
  // Sent first: a listener that passed it on would settle the promise with the empty id.
  announceDeviceActiveProfile("");
  announceDeviceActiveProfile("server::ada");
  expect(await heard).toBe("server::ada");
});
