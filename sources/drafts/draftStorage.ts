/** What the draft stores share: their storage interface, key rules and save failure. */
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";

export type DraftStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export const DRAFT_SAVE_FAILURE =
  "This unsent text could not be saved in the local QA profile. Keep this page open and copy the draft before updating.";

export const SHARED_DRAFT_KEY_PREFIX = "zanvo.qa.sharedDraft.v1:";
export const UNCONFIRMED_SEND_KEY_PREFIX = "zanvo.unconfirmedSend.v1:";
export const STARTING_TEXT_KEY_PREFIX = "zanvo.startingText.v1:";
export const UNSENT_REPLIES_KEY_PREFIX = "zanvo.unsentReplies.v1:";

/** Names the unsent text of one composer. */
export interface DraftScope extends RequestIdentity {
  readonly target: string;
}

/** The account id stands in the middle, where `namesAccount` finds it. */
export function draftScopeName({ serverUrl, accountId, target }: DraftScope): string {
  return JSON.stringify([serverUrl, accountId, target]);
}

/** True when the key holds the account id as a middle element of a JSON array. */
export function namesAccount(key: string, accountId: string): boolean {
  return key.includes(`,${JSON.stringify(accountId)},`);
}
