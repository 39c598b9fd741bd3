/** Session operations for screens, forwarded to whichever host is the default when they are called. */
import { storage } from "@zanvo/zoda/hooks/storeSelection";
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type {
  OperationOutcome,
  PermissionAnswer,
  UserInputAnswer,
} from "@zanvo/zoda/host/hostGroups";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { hostSessions, unsupported, unsupportedMessage } from "./hostSupport";
import { sync } from "./syncFacade";

/**
 * Describes the session after a patch. The version is 0 when the store has no version for it.
 */
export interface MetadataPatchResult {
  readonly version: number;
  readonly metadata: UnknownRecord;
}

/**
 * What the host returns is ignored. Version and metadata are read from the store after the await,
 * so they are as current as the store is then. If the store has no metadata for the session, the
 * result holds just the patch, not the full metadata.
 */
export async function sessionPatchMetadata(
  sessionId: string,
  patch: UnknownRecord,
): Promise<MetadataPatchResult> {
  const sessions = hostSessions();
  if (!sessions.patchSessionMetadata) throw unsupported("session metadata patching");
  await sessions.patchSessionMetadata(sessionId, patch);
  const session = storage.getState().sessions.get(sessionId);
  return { version: session?.metadataVersion ?? 0, metadata: session?.metadata ?? patch };
}

export async function sessionSetPermissionMode(
  sessionId: string,
  mode: string,
  requestId?: string,
): Promise<void> {
  // A host without this operation is no error: the call resolves and nothing changes.
  await hostSessions().setPermissionMode?.(sessionId, mode, requestId);
}

export async function sessionRefreshServedModels(sessionId: string): Promise<boolean> {
  return (await hostSessions().refreshServedModels?.(sessionId)) ?? false;
}

export async function sessionAbort(sessionId: string): Promise<void> {
  const sessions = hostSessions();
  // A host that cannot abort ends the session instead. The kill's outcome is dropped because this
  // function returns nothing, so an unsuccessful kill still resolves.
  await (sessions.abortSession ? sessions.abortSession(sessionId) : sessionKill(sessionId));
}

export function sessionAllow(...answer: PermissionAnswer): Promise<void> {
  return answerAsOwner((sessions) => {
    // The callback is not async, so this throws synchronously. answerAsOwner calls it inside an
    // async function, which turns the throw into a rejection for the caller.
    if (!sessions.allowPermission) throw unsupported("permission approvals");
    return sessions.allowPermission(...answer);
  });
}

/**
 * The reason follows the complete answer tuple. A caller that skips optional parts of the tuple
 * must pass undefined for them, or the reason lands in the wrong place.
 */
export function sessionDeny(...answer: [...PermissionAnswer, reason?: string]): Promise<void> {
  return answerAsOwner((sessions) => {
    if (!sessions.denyPermission) throw unsupported("permission denials");
    return sessions.denyPermission(...answer);
  });
}

export async function sessionAnswerUserInput(
  sessionId: string,
  requestId: string,
  answer: UserInputAnswer,
): Promise<void> {
  const sessions = hostSessions();
  if (!sessions.answerUserInput) throw unsupported("structured user input");
  // The host's promise decides the result, so an answer that the agent no longer waits for rejects
  // with the host's error.
  await sessions.answerUserInput(sessionId, requestId, answer);
}

export async function sessionKill(sessionId: string): Promise<OperationOutcome> {
  const outcome = await hostSessions().killSession?.(sessionId);
  // The refresh is not awaited, so the outcome can return before the session list is up to date.
  // Passing the method unbound works because refreshSessions does not use this.
  if (outcome?.success) quietly(sync.refreshSessions);
  return outcome ?? unsupportedOutcome("killing sessions");
}

export async function sessionDelete(sessionId: string): Promise<OperationOutcome> {
  const outcome = await hostSessions().deleteSession?.(sessionId);
  // The record leaves the store after the host has confirmed the deletion. A refused deletion
  // keeps it visible.
  if (outcome?.success) storage.getState().deleteSession(sessionId);
  return outcome ?? unsupportedOutcome("deleting sessions");
}

/** Never rejects: a failure becomes the outcome. */
export async function archiveSession(
  sessionId: string,
  archived = true,
): Promise<OperationOutcome> {
  // The lookup of the host is inside the block as well, so a missing default host also becomes an
  // outcome.
  try {
    const sessions = hostSessions();
    if (!sessions.archiveSession) return unsupportedOutcome("archiving sessions");
    await sessions.archiveSession(sessionId, archived);
    // After a deletion or an account switch the flag alone would create a session in the store.
    const snapshot = storage.getState();
    if (snapshot.sessions.has(sessionId)) snapshot.setSessionArchived(sessionId, archived);
    return { success: true };
  } catch (error) {
    return { success: false, message: error instanceof Error ? error.message : "Unknown error" };
  }
}

/** The answer has been delivered when this throws; the caller must only not show its outcome. */
async function answerAsOwner(
  answer: (sessions: Partial<ZanvoZodaHostSessions>) => Promise<void>,
): Promise<void> {
  // Host and owner must be taken before the await. Captured afterwards, the owner would already be
  // the new account and the check below could not notice the switch.
  const host = getDefaultZanvoZodaHost();
  const owner = captureOwner(host);
  // The empty object lets a host without a sessions group reach the callback's own "unsupported"
  // error.
  await answer(host.sessions ?? {});
  if (!owner.isCurrent()) throw new Error("The permission request owner changed.");
}

/**
 * For operations that report failure as a value, in contrast to those that throw unsupported().
 */
function unsupportedOutcome(feature: string): OperationOutcome {
  return { success: false, message: unsupportedMessage(feature) };
}
