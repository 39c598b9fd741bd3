/**
 * Keeps the text for a session that is still being started, in this window only: another one can start a
 * session in the same workspace, with a text of its own.
 */
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { Store } from "@zanvo/zoda/lib/store";
import { sessionStringStorage } from "@zanvo/zoda/platform/webStorage";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { type DraftStorage, draftScopeName, STARTING_TEXT_KEY_PREFIX } from "./draftStorage";
import { windowDraftMemory } from "./windowDraftMemory";

/**
 * Fills `text` with what an earlier start in the workspace has left, and keeps it from then on. Call the
 * returned function once the session exists.
 */
export function keepStartingText(
  account: RequestIdentity,
  workspaceId: string,
  text: Store<string>,
): () => void {
  const name = draftScopeName({ ...account, target: `workspace:${workspaceId}` });
  const key = STARTING_TEXT_KEY_PREFIX + name;
  const forget = (): void => quietly(() => storage().removeItem(key));
  quietly(() => text.set(storage().getItem(key) ?? ""));
  const stop = text.subscribe(() => {
    const written = text.getSnapshot();
    if (written === "") forget();
    else if (!windowDraftMemory.refused(name)) quietly(() => storage().setItem(key, written));
  });
  return () => {
    stop();
    forget();
  };
}

function storage(): DraftStorage {
  return sessionStringStorage() ?? windowDraftMemory;
}
