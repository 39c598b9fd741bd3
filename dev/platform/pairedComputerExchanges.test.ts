/*
 * Checks that a response body still being streamed is cancelled once sending to the phone fails.
 */
import { serializeFrame } from "@zanvo/zoda/host/multiDevice/tunnelFrames";
import { expect, test, vi } from "vitest";
import { createExchanges } from "./pairedComputerExchanges";

test("a response is cancelled when its phone disconnects", async () => {
  const cancel = vi.fn();
  // This body never ends by itself, so only a cancellation can stop it.
  const pull = (body: ReadableStreamDefaultController): void => body.enqueue(new Uint8Array(10));
  // The response's head gets through, and the first chunk then throws.
  const send = vi.fn().mockReturnValueOnce(undefined).mockThrow(new Error("The phone has left."));
  const exchanges = createExchanges({
    services: [{ fetch: () => new Response(new ReadableStream({ pull, cancel })) }],
    serverUrl: "http://computer",
    send,
    drained: async () => undefined,
  });
  exchanges.receive(
    serializeFrame({ t: "req", id: "1", method: "GET", path: "/", headers: {}, hasBody: false }),
  );
  await vi.waitFor(() => expect(cancel).toHaveBeenCalledOnce());
});
