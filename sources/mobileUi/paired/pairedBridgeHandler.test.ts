/*
 * Checks that the bridge handler gives up on a response that never ends instead of buffering it
 * forever.
 */
import { expect, test } from "vitest";
import { MOBILE_UPDATES_PATH_PREFIX } from "../mobileUpdateRoute";
import { createPairedBridgeHandler } from "./pairedBridgeHandler";

test("an endless response of the computer is refused", async () => {
  const megabyte = new Uint8Array(1 << 20);
  // Every pull adds another 1,048,576 bytes and nothing closes the stream, so only a size limit
  // can end the read.
  const endless = new ReadableStream({ pull: (controller) => controller.enqueue(megabyte) });
  const handle = createPairedBridgeHandler({ authorizedFetch: async () => new Response(endless) });
  const path = MOBILE_UPDATES_PATH_PREFIX;
  await expect(
    handle({ requestId: "1", method: "GET", pathAndQuery: path, headers: {} }, path),
  ).rejects.toThrow("invalid mobile app part");
});
