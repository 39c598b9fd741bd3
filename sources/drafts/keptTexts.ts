/**
 * Keeps an account's unsent texts beyond the end of the app, where there is no page storage: on the phone.
 * They rest in the account's encrypted snapshot, so only the unlocked profile can read them.
 */
import { readAccountSnapshot, writeAccountSnapshot } from "@zanvo/zoda/authV3/accountSnapshotStore";
import { decodeAnyBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { createLog } from "@zanvo/zoda/lib/log";
import { isAppActive, onAppActiveChange } from "@zanvo/zoda/platform/appState";
import * as v from "valibot";
import { DRAFT_SAVE_INTERVAL_MS, saveSharedDraftsNow } from "./sharedDraftKeeper";
import { windowDraftMemory } from "./windowDraftMemory";

const log = createLog("drafts");

const snapshotSchema = v.object({ unsentTexts: v.record(v.string(), v.string()) });

export interface KeptTextsOwner {
  readonly profileId: string;
  readonly accountId: string;
  readonly cacheEncryptionKey: string;
}

/**
 * Call it before the first composer opens. The returned function is for the moment at which the account
 * closes: it writes what is left, and drops the texts from memory.
 */
export async function openKeptTexts(owner: KeptTextsOwner): Promise<() => void> {
  const { profileId, accountId } = owner;
  const key = decodeAnyBase64(owner.cacheEncryptionKey) ?? new Uint8Array();
  const snapshot = await readAccountSnapshot(profileId, key);
  windowDraftMemory.allow(accountId);
  if (v.is(snapshotSchema, snapshot)) {
    for (const [name, text] of Object.entries(snapshot.unsentTexts))
      windowDraftMemory.setItem(name, text);
  }

  let isSaved = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function save(): void {
    // The composers write into the window's memory a little late, too.
    saveSharedDraftsNow();
    clearTimeout(timer);
    timer = undefined;
    if (isSaved) return;
    isSaved = true;
    const unsentTexts = windowDraftMemory.textsOf(accountId);
    writeAccountSnapshot(profileId, key, { unsentTexts }).then(
      () => windowDraftMemory.isUnsaved.set(false),
      (error: unknown) => {
        isSaved = false;
        windowDraftMemory.isUnsaved.set(true);
        log.warn("The unsent texts could not be saved.", error);
      },
    );
  }
  const stops = [
    windowDraftMemory.onChange(() => {
      isSaved = false;
      // Android fires no timer in the background. A microtask still saves the changes of one action together.
      if (!isAppActive()) queueMicrotask(save);
      else timer ??= setTimeout(save, DRAFT_SAVE_INTERVAL_MS);
    }),
    // Android may end the app at any time once it is in the background.
    onAppActiveChange((isActive) => {
      if (!isActive) save();
    }),
  ];

  return () => {
    save();
    for (const stop of stops) stop();
    windowDraftMemory.forget(accountId);
    wipe(key);
  };
}
