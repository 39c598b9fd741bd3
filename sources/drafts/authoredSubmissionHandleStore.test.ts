/*
 * Exercises the handle store on in-memory secure items, together with the validation it relies on.
 * The tests follow a handle from claim to clear, let two stores compete for one scope, and replace
 * the backing map with ones that ignore writes or removals. The table tests then feed in unusable
 * stored items, scopes and handles, and check which error each one meets.
 */
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeEach, expect, test } from "vitest";
import { validateSubmissionHandle, validateSubmissionScope } from "./authoredSubmissionHandle";
import {
  authoredSubmissionHandleStorageKey,
  createStandaloneAuthoredSubmissionHandleStore,
} from "./authoredSubmissionHandleStore";

const identity = { accountId: "ada", serverUrl: "https://code.example" };
const place = { projectId: "project", surface: "composer" } as const;
const scope = { ...identity, ...place };
const handle = {
  schemaVersion: 1,
  identity,
  ...place,
  workItemId: "w",
  idempotencyKey: "k",
} as const;
/**
 * Valid for the same scope and different only in its key, so a refusal comes from the comparison
 * with the stored handle.
 */
const rival = { ...handle, idempotencyKey: "other" };
const store = createStandaloneAuthoredSubmissionHandleStore();

// The store is created once for the whole module, so stored items would otherwise carry over into
// the next test.
beforeEach(() => memorySecureItems.clear());

test("a scope holds one handle until that very handle is cleared", async () => {
  await store.claim(scope, handle);
  // Repeating a claim with an equal handle succeeds, so a caller may retry it.
  await store.claim(scope, handle);
  await expect(store.claim(scope, rival)).rejects.toThrow("already unresolved");
  await expect(store.clear(scope, rival)).rejects.toThrow("changed before it could be cleared");
  expect(await store.read(scope)).toEqual(handle);
  expect(await store.read({ ...scope, surface: "task-editor" })).toBeNull();
  await store.clear(scope, handle);
  expect(await store.read(scope)).toBeNull();
});

test("of two simultaneous claims through two stores, only the first succeeds", async () => {
  const other = createStandaloneAuthoredSubmissionHandleStore();
  // Both claims wait in one queue that the stores share, so the second sees the first one's handle
  // and rejects.
  const results = await Promise.allSettled([store.claim(scope, handle), other.claim(scope, rival)]);
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
});

test("a write that does not read back is not reported as stored", async () => {
  const forgetful = new Map<string, string>();
  // Accepts the write but keeps nothing, so the read that follows finds no handle.
  forgetful.set = () => forgetful;
  memorySecureItems.set("zanvo-code-authored-input-handles", forgetful);
  await expect(store.claim(scope, handle)).rejects.toThrow("was not durably stored");
});

test("a removal that does not take effect is not reported as done", async () => {
  const stubborn = new Map<string, string>();
  // Reports success but leaves the item in place, so the handle is still there after the removal.
  stubborn.delete = () => true;
  memorySecureItems.set("zanvo-code-authored-input-handles", stubborn);
  await store.claim(scope, handle);
  await expect(store.clear(scope, handle)).rejects.toThrow("removal could not be verified");
});

// The 2049 spaces are one byte over the limit. They are not valid JSON either, but the size is
// checked before parsing. The last item is a valid handle for another project, placed under this
// scope's key.
test.each([
  ["{", "is malformed"],
  [" ".repeat(2049), "exceeds its size limit"],
  [JSON.stringify({ ...handle, projectId: "other" }), "does not match its storage scope"],
])("an unusable stored item blocks its scope (%#)", async (stored, message) => {
  const items = new Map([[authoredSubmissionHandleStorageKey(scope), stored]]);
  memorySecureItems.set("zanvo-code-authored-input-handles", items);
  await expect(store.claim(scope, handle)).rejects.toThrow(message);
});

// The date carries the right four keys and fails on its prototype alone. The getter would return a
// valid project ID, but only data properties count.
test.each([
  { ...scope, extra: 1 },
  { ...scope, [Symbol("hidden")]: 1 },
  Object.defineProperty({ ...scope }, "projectId", { get: () => "project" }),
  Object.assign(new Date(), scope),
])("a scope must be a plain record of its four keys (%#)", (value) => {
  expect(() => validateSubmissionScope(value)).toThrow("scope contains unsupported fields");
});

// Most cases break a single rule. The URL of "€" signs also differs from the scope's, but the size
// check runs before the scope comparison and decides the message.
test.each([
  [{ extra: 1 }, "handle contains unsupported fields"],
  [{ identity: { ...identity, extra: 1 } }, "unsupported schema"],
  [{ identity: { ...identity, serverUrl: "https://other.example" } }, "does not match"],
  [{ surface: "task-editor" }, "does not match"],
  [{ schemaVersion: 3 }, "unsupported schema"],
  [{ workItemId: "x".repeat(129) }, "workItemId is invalid"],
  [{ identity: { ...identity, serverUrl: "€".repeat(1000) } }, "exceeds its size limit"],
  [{ identity: { ...identity, accountId: "bob" } }, "does not match its storage scope"],
])("an invalid handle is refused (%#)", (fields, message) => {
  expect(() => validateSubmissionHandle({ ...handle, ...fields }, scope)).toThrow(message);
});
