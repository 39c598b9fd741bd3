/*
 * Checks how native acceptance commands are validated and how they reach subscribers. The payloads
 * are built by spreading from one shared update, so a refused case differs from an accepted one in
 * few fields. The last test sends commands through the in-memory native bridge, so subscription,
 * parsing and delivery run together.
 */
import { sendAcceptanceCommand } from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { expect, test, vi } from "vitest";
import {
  parseMobileUpdateAcceptanceCommand,
  subscribeToMobileUpdateAcceptance,
} from "./mobileUpdateAcceptance";
import { releaseUrl } from "./published/publishedFeed";

const update = {
  planSha256: "a".repeat(64),
  expectedUpdateId: "0f0e0d0c-1111-4222-8333-444455556666",
  nonce: "n".repeat(32),
};
const publishedFeed = {
  url: releaseUrl("1.0.0", update.expectedUpdateId, "feed.json"),
  sha256: "b".repeat(64),
  sizeBytes: 65_536,
};
const clear = { ...update, action: "clear", expectedRuntimeVersion: "1.0.0" };
const paired = { ...update, phase: "candidate" };
const published = { ...paired, expectedRuntimeVersion: "1.0.0", publishedFeed };

test("valid commands are parsed with their allowed fields", () => {
  // A clear command is rebuilt from its five known fields, so `extra` is gone from the result.
  expect(parseMobileUpdateAcceptanceCommand({ ...clear, extra: 1 })).toEqual(clear);
  for (const command of [
    paired,
    { ...paired, action: "apply", phase: "rollback", extra: 1 },
    { ...published, launchMode: "demo" },
  ]) {
    // `toBe` demands the same object: an apply command is returned as it came, so the `extra`
    // field in the second case survives.
    expect(parseMobileUpdateAcceptanceCommand(command)).toBe(command);
  }
});

test.each<[string, unknown]>([
  ["no command", null],
  ["a list", [paired]],
  ["another action", { ...paired, action: "remove" }],
  ["no phase", update],
  ["a clear with a phase", { ...clear, phase: "candidate" }],
  ["a clear with an empty phase", { ...clear, phase: null }],
  ["a clear for no runtime", { ...update, action: "clear" }],
  ["a launch mode without a feed", { ...paired, launchMode: "demo" }],
  [
    "an update id in upper case",
    { ...paired, expectedUpdateId: update.expectedUpdateId.toUpperCase() },
  ],
  ["a short nonce", { ...paired, nonce: "n".repeat(31) }],
  ["a feed of no runtime", { ...paired, publishedFeed }],
  ["a feed of another runtime", { ...published, expectedRuntimeVersion: "1.0.1" }],
  ["a large feed", { ...published, publishedFeed: { ...publishedFeed, sizeBytes: 65_537 } }],
])("%s is refused", (_what, payload) => {
  expect(() => parseMobileUpdateAcceptanceCommand(payload)).toThrow(
    "Mobile update acceptance command is invalid.",
  );
});

test("every subscriber receives every valid command until it unsubscribes", () => {
  // This listener subscribes first, so its error would keep the command from the second listener
  // if the subscription let it through.
  const failing = vi.fn(() => {
    throw new Error("A listener's fault.");
  });
  const listener = vi.fn();
  const ends = [failing, listener].map(subscribeToMobileUpdateAcceptance);
  // The empty nonce makes this command invalid, so it must not add to the call counts below.
  sendAcceptanceCommand({ ...paired, nonce: "" });
  sendAcceptanceCommand(paired);
  for (const end of ends) end();
  sendAcceptanceCommand(paired);
  expect(failing).toHaveBeenCalledOnce();
  expect(listener.mock.calls).toEqual([[paired]]);
});
