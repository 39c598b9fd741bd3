/**
 * Keeps, beside a draft, the send that the server has not confirmed. A retry reuses its id, so that
 * a message whose response was lost is not stored twice, even after a reload.
 */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { parseJson } from "@zanvo/zoda/lib/records";
import { localStringStorage, readStoredText } from "@zanvo/zoda/platform/webStorage";
import * as v from "valibot";
import { type DraftStorage, UNCONFIRMED_SEND_KEY_PREFIX } from "./draftStorage";
import { windowDraftMemory } from "./windowDraftMemory";

const sendSchema = v.object({ text: v.string(), localId: v.string() });

export type UnconfirmedSend = Readonly<v.InferOutput<typeof sendSchema>>;

export function readUnconfirmedSend(draftName: string): UnconfirmedSend | null {
  const key = UNCONFIRMED_SEND_KEY_PREFIX + draftName;
  const stored = readStoredText("local", key) ?? windowDraftMemory.getItem(key);
  const send = stored ? parseJson(stored) : null;
  return v.is(sendSchema, send) ? send : null;
}

export function keepUnconfirmedSend(draftName: string, send: UnconfirmedSend): void {
  if (windowDraftMemory.refused(draftName)) return;
  quietly(() => storage().setItem(UNCONFIRMED_SEND_KEY_PREFIX + draftName, JSON.stringify(send)));
}

export function forgetUnconfirmedSend(draftName: string): void {
  quietly(() => storage().removeItem(UNCONFIRMED_SEND_KEY_PREFIX + draftName));
}

function storage(): DraftStorage {
  return localStringStorage() ?? windowDraftMemory;
}
