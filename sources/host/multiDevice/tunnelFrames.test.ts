import { decodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { expect, test } from "vitest";
import {
  chunkBody,
  decodeBase64,
  parseFrame,
  serializeFrame,
  type TunnelFrame,
} from "./tunnelFrames";

const frames: TunnelFrame[] = [
  { t: "req", id: "1", method: "PUT", path: "/a?b#c", headers: { "x-a": "ü" }, hasBody: true },
  { t: "chunk", id: "1", seq: 3, dataB64: "AQI=", end: true },
  { t: "res", id: "1", status: 204, headers: {} },
  { t: "sse", id: "1", dataB64: "" },
  { t: "end", id: "1" },
  { t: "cancel", id: "1" },
  { t: "err", id: "1", message: "No." },
];

test.each(frames)("a $t frame survives a round trip", (frame) => {
  expect(parseFrame(serializeFrame(frame))).toEqual(frame);
  expect(parseFrame(JSON.stringify(frame))).toEqual(frame);
});

test("a frame is serialized with only the keys of its kind, in a fixed order", () => {
  const frame = { end: false, extra: 1, dataB64: "", seq: 0, id: "1", t: "chunk" } as const;
  expect(decodeUtf8(serializeFrame(frame))).toBe(
    '{"t":"chunk","id":"1","seq":0,"dataB64":"","end":false}',
  );
  expect(() => serializeFrame({ t: "constructor", id: "1" } as never)).toThrow(
    'Unknown tunnel frame: {"t":"constructor","id":"1"}',
  );
});

test.each([
  [
    '{"t":"req","id":"a"}',
    { t: "req", id: "a", method: "GET", path: "/", headers: {}, hasBody: false },
  ],
  ['{"t":"chunk","end":"true","seq":"1"}', { t: "chunk", id: "", seq: 0, dataB64: "", end: false }],
  [
    '{"t":"res","id":"a","headers":{"a":1,"b":null,"c":"d"}}',
    { t: "res", id: "a", status: 0, headers: { c: "d" } },
  ],
  ['{"t":"ping","id":"a"}', null],
  ['{"id":"a"}', null],
  ["[]", null],
  ["{", null],
  [7, null],
])("%s is parsed leniently", (message, frame) => {
  expect(parseFrame(message)).toEqual(frame);
});

test.each([
  [[2, 0xfe, 0, 1, 0, 2, 0, 1, 97, 5, 6], { id: "a", seq: 65_538, end: false, data: [5, 6] }],
  [[2, 0xff, 0, 0, 0, 0, 0, 1, 97], { id: "a", seq: 0, end: true, data: [] }],
  [[2, 0, 0, 0, 0, 0, 0, 1], null],
  [[2, 0, 0, 0, 0, 0, 0, 0, 97], null],
  [[2, 0], null],
])("the binary chunk %j is parsed", (bytes, expected) => {
  const chunk = expected && {
    ...expected,
    t: "chunk",
    dataB64: "",
    data: Uint8Array.from(expected.data),
  };
  // Some platforms deliver a message as a view into the middle of a larger buffer.
  const around = Uint8Array.of(9, ...bytes, 9);
  expect(parseFrame(around.subarray(1, -1))).toEqual(chunk);
});

test.each([
  [0, [0]],
  [32_768, [32_768]],
  [32_769, [32_768, 1]],
])("a body of %i bytes is split into chunks", (length, pieces) => {
  const chunks = [...chunkBody("a", new Uint8Array(length).fill(7))];
  expect(chunks.map(({ seq }) => seq)).toEqual(pieces.map((_, index) => index));
  expect(chunks.map(({ end }) => end)).toEqual(
    pieces.map((_, index) => index === pieces.length - 1),
  );
  expect(chunks.map(({ dataB64 }) => decodeBase64(dataB64)?.length)).toEqual(pieces);
});
