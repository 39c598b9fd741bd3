/*
 * Pins down how decrypted rows are merged and compared, and that missing rows pass through the
 * turn filter unchanged.
 */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { expect, test } from "vitest";
import { filterUnverifiedZodaSessionTurnRows } from "../receipts/receiptRows";
import { mergeDecryptedMessages, sameDecryptedMessageProjection } from "./decryptedRows";

const row = (seq: number, content: unknown = "a", id = `m${seq}`): DecryptedSessionMessage => ({
  id,
  seq,
  localId: null,
  createdAt: 0,
  content,
});

test("a merge holds each row once, in order, whatever the lists are and become", () => {
  const held = [row(3), null, row(1), row(3, "b")];
  // `row(3, "b")` repeats the id `m3` and is dropped, whereas the row with id `n` shares seq 3 but
  // stays.
  const merged = mergeDecryptedMessages(held, [row(5), undefined, row(1, "b"), row(3, "c", "n")]);
  expect(merged).toEqual([row(1), row(3), row(3, "c", "n"), row(5)]);
  const longer = mergeDecryptedMessages(merged, [row(7), row(2), row(5, "b")]);
  expect(longer.map(({ seq }) => seq)).toEqual([1, 2, 3, 3, 5, 7]);
  // A merge that adds nothing returns the very same list, hence `toBe`.
  expect(mergeDecryptedMessages(longer, [null, row(7)])).toBe(longer);
  expect(mergeDecryptedMessages(merged, [])).toEqual(merged);

  // `held` is changed after the merge: the earlier result must not follow it, and a new merge must
  // read what is left.
  const single = mergeDecryptedMessages(held, []);
  held.splice(0, 3);
  expect(single).toEqual([row(1), row(3)]);
  expect(mergeDecryptedMessages(held, [])).toEqual([row(3, "b")]);
});

// JSON cannot represent a BigInt, so separate rows holding `1n` cannot be shown to be equal and
// count as different.
test.each([
  [[row(1), null], [row(1), null], true],
  [[row(1)], [row(1), row(2)], false],
  [[row(1)], [null], false],
  [[row(1)], [row(1, "b")], false],
  [[row(1)], [row(1, "a", "n")], false],
  [[row(1, 1n)], [row(1, 1n)], false],
])("%# are alike: %o", (left, right, isAlike) => {
  expect(sameDecryptedMessageProjection(left, right)).toBe(isAlike);
});

test("the entry of a missing row is no turn marker", () => {
  expect(filterUnverifiedZodaSessionTurnRows([null, row(1), undefined])).toEqual([
    null,
    row(1),
    undefined,
  ]);
});
