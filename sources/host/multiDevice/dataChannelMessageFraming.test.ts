/*
 * Checks the fragment format and the reassembler against each other and against fixed header
 * bytes. Messages are split, their fragments are delivered in order, shuffled, altered or
 * repeated, and the result is compared with the generated original. Literal offsets and sizes are
 * used on purpose, so a change to the wire layout fails here even if both directions change
 * together.
 */
import { expect, test } from "vitest";
import {
  DataChannelMessageReassembler,
  DATA_CHANNEL_FRAGMENT_PAYLOAD_BYTES as FULL,
  fragmentDataChannelMessage,
} from "./dataChannelMessageFraming";

/**
 * The pattern repeats every 251 bytes, which does not divide the fragment size. Fragment 0
 * therefore starts with 0 and fragment 1 with 11, so swapped fragments would be noticed.
 */
const message = (length: number): Uint8Array =>
  Uint8Array.from({ length }, (_, index) => (index * 31) % 251);

/** Faster than `toEqual`, which would compute a diff. */
const isMessage = (received: Uint8Array | undefined, length: number): boolean =>
  received !== undefined && Buffer.compare(received, message(length)) === 0;

/** Copies a fragment, overwriting the bytes at `offset`. */
function altered(fragment: Uint8Array, offset: number, ...bytes: number[]): Uint8Array {
  // `slice` copies, so the fixtures shared by the table below stay intact.
  const copy = fragment.slice();
  copy.set(bytes, offset);
  return copy;
}

// An empty message still takes one fragment, one byte over a full payload takes a second, and the
// largest message fills exactly 32.
test.each([
  [0, [0]],
  [FULL, [FULL]],
  [FULL + 1, [FULL, 1]],
  [1_048_576, Array(32).fill(FULL)],
])("a message of %i bytes is reassembled intact", (length, payloads) => {
  // This is the largest id that fits the header's four bytes.
  const fragments = fragmentDataChannelMessage(4_294_967_295, message(length));
  expect(fragments.map((fragment) => fragment.length - 18)).toEqual(payloads);

  const reassembler = new DataChannelMessageReassembler();
  const received = fragments.map((fragment) => reassembler.accept(fragment));
  expect(received.slice(0, -1).every((result) => result === undefined)).toBe(true);
  expect(isMessage(received.at(-1), length)).toBe(true);
});

test("a fragment starts with the header that other devices expect", () => {
  const [first, second] = fragmentDataChannelMessage(0x01020304, message(FULL + 2));
  // After the magic, version and flags come id 0x01020304, index 1, count 2 and length 0x8002,
  // which is 32,768 + 2.
  expect([...(second as Uint8Array)].slice(0, 18)).toEqual([
    ...[0x5a, 0x4e, 0x56, 0x46, 1, 0],
    ...[1, 2, 3, 4, 0, 1, 0, 2, 0, 0, 0x80, 2],
  ]);
  expect(first?.[11]).toBe(0);
});

test("an invalid id or an oversized message is rejected", () => {
  expect(() => fragmentDataChannelMessage(0, message(1))).toThrow(
    "Data-channel message id must be a non-zero uint32.",
  );
  expect(() => fragmentDataChannelMessage(1, message(1_048_577))).toThrow(
    "Data-channel message exceeds the maximum size.",
  );
});

test("fragments may interleave and arrive in any order", () => {
  const reassembler = new DataChannelMessageReassembler();
  const [a0, a1, a2] = fragmentDataChannelMessage(1, message(FULL * 2 + 5)) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  const [b0, b1] = fragmentDataChannelMessage(2, message(FULL + 1)) as [Uint8Array, Uint8Array];
  // The short last fragment of the first message arrives before its full ones, and neither message
  // is complete yet.
  for (const fragment of [a2, b1, a0]) expect(reassembler.accept(fragment)).toBeUndefined();
  expect(isMessage(reassembler.accept(a1), FULL * 2 + 5)).toBe(true);
  expect(isMessage(reassembler.accept(b0), FULL + 1)).toBe(true);
});

/**
 * `whole` is a complete message in one fragment; `last` ends a two-fragment message and carries
 * 100 bytes.
 */
const [whole] = fragmentDataChannelMessage(1, message(100)) as [Uint8Array];
const [, last] = fragmentDataChannelMessage(1, message(FULL + 100)) as [Uint8Array, Uint8Array];

// The numbers passed to `altered` are a header offset and the new bytes. For example, 0, 0x10, 0,
// 1 at offset 14 claims 1,048,577 bytes, one more than allowed, and a count of 2 at offset 12
// contradicts a length of 100, which needs one fragment.
test.each([
  ["too short for its header", whole.slice(0, 17), "fragment is truncated"],
  ["with another magic", altered(whole, 0, 0), "invalid magic"],
  ["of another version", altered(whole, 4, 2), "unsupported version or flags"],
  ["with a flag", altered(whole, 5, 1), "unsupported version or flags"],
  ["with message id 0", altered(whole, 6, 0, 0, 0, 0), "metadata is invalid"],
  ["beyond its count", altered(whole, 10, 0, 1), "metadata is invalid"],
  ["of a message too long", altered(whole, 14, 0, 0x10, 0, 1), "exceeds the maximum size"],
  ["with a wrong count", altered(whole, 12, 0, 2), "count does not match its message length"],
  ["cut short", last.slice(0, -1), "payload length is invalid"],
  ["too long", Uint8Array.of(...last, 0), "payload length is invalid"],
])("a fragment %s is rejected", (_, fragment, reason) => {
  expect(() => new DataChannelMessageReassembler().accept(fragment)).toThrow(reason);
});

test("a rejected fragment leaves its partial message unchanged", () => {
  const reassembler = new DataChannelMessageReassembler();
  const [first, second] = fragmentDataChannelMessage(1, message(FULL + 100)) as [
    Uint8Array,
    Uint8Array,
  ];
  reassembler.accept(first);
  expect(() => reassembler.accept(first)).toThrow("Duplicate data-channel fragment.");
  // This message also has two fragments, so only its total length, one byte less, conflicts with
  // the buffered one.
  const [other] = fragmentDataChannelMessage(1, message(FULL + 99)) as [Uint8Array];
  expect(() => reassembler.accept(other)).toThrow("metadata changed within a message");
  expect(isMessage(reassembler.accept(second), FULL + 100)).toBe(true);
});

test("the number of incomplete messages per peer is limited", () => {
  const reassembler = new DataChannelMessageReassembler();
  // Ids start at 1 because 0 is invalid. Each message needs two fragments, so the first alone
  // leaves it incomplete.
  const begun = Array.from({ length: 33 }, (_, index) =>
    fragmentDataChannelMessage(index + 1, message(FULL + 1)),
  ) as [Uint8Array, Uint8Array][];
  for (const [first] of begun.slice(0, 32)) reassembler.accept(first);
  const beyond = begun[32]?.[0] as Uint8Array;
  expect(() => reassembler.accept(beyond)).toThrow("Too many incomplete data-channel messages.");
  // The limit applies to new ids only, so a message already begun can still be completed.
  expect(isMessage(reassembler.accept(begun[5]?.[1] as Uint8Array), FULL + 1)).toBe(true);

  reassembler.clear();
  expect(reassembler.accept(beyond)).toBeUndefined();
});
