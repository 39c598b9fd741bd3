/**
 * Keeps an account's unsent texts beyond the end of the app, where there is no page storage: on the phone.
 * They rest in the account's encrypted snapshot, so only the unlocked profile can read them.
 */
import { readAccountSnapshot, writeAccountSnapshot } from "@zanvo/zoda/authV3/accountSnapshotStore";
import { decodeAnyBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { createLog } from "@zanvo/zoda/lib/log";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import * as v from "valibot";
import { readDraftChange } from "./draftChange";
import { DRAFT_SAVE_INTERVAL_MS } from "./sharedDraftKeeper";
import { windowDraftMemory } from "./windowDraftMemory";

const log = createLog("drafts");

const snapshotSchema = v.object({
  unsent: v.object({
    texts: v.record(v.string(), v.string()),
    drafts: v.record(v.string(), v.unknown()),
  }),
});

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
    const { texts, drafts } = snapshot.unsent;
    for (const [key, text] of Object.entries(texts)) windowDraftMemory.setItem(key, text);
    for (const [name, value] of Object.entries(drafts)) {
      const change = readDraftChange(value);
      if (change) windowDraftMemory.record(name, change);
    }
  }

  let isSaved = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  function save(): void {
    clearTimeout(timer);
    timer = undefined;
    if (isSaved) return;
    isSaved = true;
    const unsent = windowDraftMemory.contentOf(accountId);
    writeAccountSnapshot(profileId, key, { unsent }).then(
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
      // Never at once, since this runs on every keystroke.
      timer ??= setTimeout(save, DRAFT_SAVE_INTERVAL_MS);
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
