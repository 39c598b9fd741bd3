/** Keeps at most one unresolved authored submission per scope in the device's secure store. */
import type {
  AuthoredSubmissionHandle,
  AuthoredSubmissionHandleStore,
  AuthoredSubmissionScope,
} from "@zanvo/zoda/host/accountServices";
import { encodeHex, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { parseJson } from "@zanvo/zoda/lib/records";
import { sha256Sync } from "@zanvo/zoda/platform/crypto";
import { openSecureStore } from "@zanvo/zoda/platform/secureStore";
import {
  exceedsHandleSize,
  validateSubmissionHandle,
  validateSubmissionScope,
} from "./authoredSubmissionHandle";

/** Shared by all stores, so that two of them never interleave on one item. */
const inTurn = createKeyedQueue<string>();

/**
 * Hashing gives a key of fixed length that does not show the account or project. The JSON array
 * keeps field borders distinct, so "a" and "bc" differ from "ab" and "c". Changing the order or
 * the prefix would leave stored handles out of reach.
 */
export function authoredSubmissionHandleStorageKey(scope: AuthoredSubmissionScope): string {
  const { accountId, serverUrl, projectId, surface } = validateSubmissionScope(scope);
  const digest = sha256Sync(encodeUtf8(JSON.stringify([accountId, serverUrl, projectId, surface])));
  return `zanvo-zoda.authored-input-handle.v1.${encodeHex(digest)}`;
}

export function createStandaloneAuthoredSubmissionHandleStore(): AuthoredSubmissionHandleStore {
  const items = openSecureStore("zanvo-code-authored-input-handles");

  // Its read does not queue by itself, so claim and clear can use it within their own turn. A bad
  // scope fails here, before anything is queued.
  function locate(givenScope: AuthoredSubmissionScope) {
    const scope = validateSubmissionScope(givenScope);
    const key = authoredSubmissionHandleStorageKey(scope);
    const read = async () => parseStoredHandle(await items.get(key), scope);
    return { scope, key, read };
  }

  return {
    async read(givenScope) {
      const { key, read } = locate(givenScope);
      return inTurn(key, read);
    },

    async claim(givenScope, givenHandle) {
      const { scope, key, read } = locate(givenScope);
      const handle = validateSubmissionHandle(givenHandle, scope);
      // The check, the write and the read-back share one turn, so no other claim or clear from
      // this module can come between them.
      return inTurn(key, async () => {
        const stored = await read();
        if (isSameHandle(stored, handle)) return;
        if (stored) {
          throw new Error("Another authored submission is already unresolved for this scope.");
        }
        await items.set(key, JSON.stringify(handle));
        // A write that returns without error is not taken as proof; the item must read back equal.
        if (!isSameHandle(await read(), handle)) {
          throw new Error("Authored submission handle was not durably stored.");
        }
      });
    },

    async clear(givenScope, givenHandle) {
      const { scope, key, read } = locate(givenScope);
      const handle = validateSubmissionHandle(givenHandle, scope);
      return inTurn(key, async () => {
        // An empty scope fails here too, since null never equals a handle. Clearing the same
        // handle twice therefore rejects the second time.
        if (!isSameHandle(await read(), handle)) {
          throw new Error("Authored submission handle changed before it could be cleared.");
        }
        await items.remove(key);
        if (await read()) {
          throw new Error("Authored submission handle removal could not be verified.");
        }
      });
    },
  };
}

/**
 * Null means that the scope is free. An unusable item throws instead, so a claim cannot mistake it
 * for an empty place and overwrite it.
 */
function parseStoredHandle(
  json: string | null,
  scope: AuthoredSubmissionScope,
): AuthoredSubmissionHandle | null {
  if (json === null) return null;
  // Checked before parsing, so an oversized text is never parsed.
  if (exceedsHandleSize(json)) {
    throw new Error("Stored authored submission handle exceeds its size limit.");
  }
  const value = parseJson(json);
  if (value === undefined) throw new Error("Stored authored submission handle is malformed.");
  return validateSubmissionHandle(value, scope);
}

function isSameHandle(
  stored: AuthoredSubmissionHandle | null,
  handle: AuthoredSubmissionHandle,
): boolean {
  // Comparing JSON works because both sides come from the validator, which fixes the key order. A
  // missing handle becomes "null", which matches no handle.
  return JSON.stringify(stored) === JSON.stringify(handle);
}
