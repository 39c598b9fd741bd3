import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";
import { expect, test } from "vitest";
import { TunnelResponse } from "./tunnelResponse";

const PIECES = 130_000;

function manyPieces(): ReadableStream<Uint8Array<ArrayBuffer>> {
  let left = PIECES;
  return new ReadableStream({
    pull: (controller) => (left-- > 0 ? controller.enqueue(Uint8Array.of(1)) : controller.close()),
  });
}

test("a body of very many pieces is read whole", { timeout: 60_000 }, async () => {
  expect((await new TunnelResponse(200, new Headers(), manyPieces()).bytes()).length).toBe(PIECES);
  expect((await readBoundedBytes(new Response(manyPieces()), PIECES))?.length).toBe(PIECES);
});
