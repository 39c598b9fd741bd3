/** Remembers which account the tab's address belongs to. Like the address, that outlives a reload. */
import type { RuntimeLifecycleEvent } from "@zanvo/zoda/gate/gateTypes";
import { router } from "@zanvo/zoda/platform/router";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";

const STORAGE_KEY = "zanvo-address-owner:v1";

let ownerId = readStoredText("session", STORAGE_KEY);

/** The address names a session of the account that was open, so another account starts at its list. */
export function leaveSessionOfOtherAccount({ kind, accountId }: RuntimeLifecycleEvent): void {
  if (kind !== "ready") return;
  if (ownerId !== null && ownerId !== accountId) router.replace("/");
  ownerId = accountId;
  writeStoredText("session", STORAGE_KEY, accountId);
}
