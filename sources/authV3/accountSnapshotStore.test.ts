import { memoryDocuments } from "@zanvo/zoda/platform/documents/index.memory";
import { beforeEach, expect, test } from "vitest";
import {
  forgetAccountSnapshot,
  readAccountSnapshot,
  writeAccountSnapshot,
} from "./accountSnapshotStore";

const KEY = new Uint8Array(32).fill(7);
const FILE = "account-snapshot-a_b.bin";

beforeEach(() => memoryDocuments.clear());

test("a snapshot is readable only with its own profile id and key", async () => {
  await writeAccountSnapshot("a:b", KEY, { sessions: ["ä"] });
  expect([...memoryDocuments.keys()]).toEqual([FILE]);
  expect(await readAccountSnapshot("a:b", KEY)).toEqual({ sessions: ["ä"] });
  expect(await readAccountSnapshot("a/b", KEY)).toBeNull();
  expect(await readAccountSnapshot("a:b", new Uint8Array(32))).toBeNull();
  expect(await readAccountSnapshot("other", KEY)).toBeNull();
  expect(KEY).toEqual(new Uint8Array(32).fill(7));
});

test("every write uses a new nonce, and a corrupt file reads as null", async () => {
  await writeAccountSnapshot("a:b", KEY, "one");
  const first = memoryDocuments.get(FILE) as Uint8Array;
  await writeAccountSnapshot("a:b", KEY, "one");
  expect(memoryDocuments.get(FILE)).not.toEqual(first);

  for (const content of [first.slice(0, 39), first.with(30, (first[30] as number) ^ 1)]) {
    memoryDocuments.set(FILE, content);
    expect(await readAccountSnapshot("a:b", KEY)).toBeNull();
  }
});

test("the caller may wipe its key while the write is pending", async () => {
  const key = KEY.slice();
  const written = writeAccountSnapshot("a:b", key, "one");
  key.fill(0);
  await written;
  expect(await readAccountSnapshot("a:b", KEY)).toBe("one");
});

test("forgetting removes the file and tolerates a missing one", async () => {
  await writeAccountSnapshot("a:b", KEY, "one");
  forgetAccountSnapshot("a:b");
  expect(memoryDocuments.size).toBe(0);
  forgetAccountSnapshot("a:b");
});
