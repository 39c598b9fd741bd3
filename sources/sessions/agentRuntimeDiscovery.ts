/** Asks the server which agent runtimes an execution host has, and which one a session uses. */
import {
  getDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import { identityOf } from "@zanvo/zoda/records/ownerScope";
import type { AgentRuntimeBinding } from "@zanvo/zoda/records/session";
import {
  privateGetAgentRuntimeBinding,
  privateListAgentRuntimes,
} from "@zanvo/zoda/server/privateOperations/facade";
import type { RuntimeOwner } from "@zanvo/zoda/server/privateOperations/transports";
import {
  type AgentRuntimeAvailability,
  validateAgentRuntimeAvailability,
} from "./agentRuntimeAvailability";
import { isTrimmedText, normalizeAgentRuntimeBinding } from "./agentRuntimeBinding";

const MAX_ID_LENGTH = 512;

export function listAgentRuntimes(
  executionEnvironmentId: string,
  signal?: AbortSignal,
): Promise<AgentRuntimeAvailability[]> {
  // Validation is part of the work, so the owner is checked once more after it and before the list
  // is handed out.
  return withRuntimeOwner(executionEnvironmentId, signal, async (owner) =>
    validateAgentRuntimeAvailability(await privateListAgentRuntimes(owner)),
  );
}

/** Null for the built-in runtime. */
export async function getSessionAgentRuntimeBinding(
  sessionId: string,
  executionEnvironmentId: string,
  signal?: AbortSignal,
): Promise<AgentRuntimeBinding | null> {
  if (!isTrimmedText(sessionId, MAX_ID_LENGTH))
    throw new Error("Choose a session before reading its runtime.");
  return withRuntimeOwner(executionEnvironmentId, signal, async (owner) =>
    normalizeAgentRuntimeBinding(await privateGetAgentRuntimeBinding(owner, sessionId)),
  );
}

/** Runs the work for the signed-in account and aborts it as soon as account, server or host changes. */
export async function withRuntimeOwner<Result>(
  executionEnvironmentId: string,
  callerSignal: AbortSignal | undefined,
  work: (owner: RuntimeOwner) => Result | Promise<Result>,
): Promise<Result> {
  if (!isTrimmedText(executionEnvironmentId, MAX_ID_LENGTH)) {
    throw new Error("Choose an execution host before selecting a runtime.");
  }
  const host = getDefaultZanvoZodaHost();
  // Remembers the owner at the start; the later checks ask whether this capture still holds.
  const owner = captureOwner(host);
  const identity = identityOf(owner.scope);
  if (!identity) throw new Error("Sign in before selecting an agent runtime.");

  // The work gets a signal of its own, so a change of owner can abort it without needing the
  // caller's controller.
  const { signal, abort, release } = linkAbort([callerSignal]);
  // Covers both reasons to stop, the caller's abort and a changed owner, which therefore end in
  // the same error.
  const isCurrent = (): boolean => !signal.aborted && owner.isCurrent();
  const assertCurrent = (): void => {
    if (!isCurrent()) throw new Error("The runtime request owner or execution host changed.");
  };
  const abortWhenStale = (): void => {
    if (!isCurrent()) abort();
  };
  // Account changes can show up in the store, while a replaced host needs the second subscription.
  // A host may have no store, hence the optional calls.
  const stopWatchingStore = host.store?.subscribe(abortWhenStale);
  const stopWatchingHosts = subscribeDefaultZanvoZodaHostChanges(abortWhenStale);
  try {
    // Stops before any work begins if the signal is already aborted or the owner is already stale.
    assertCurrent();
    try {
      // The await matters: without it the finally blocks would run while the request is pending
      // and abort it.
      return await work({ host, identity, executionEnvironmentId, signal, assertCurrent });
    } finally {
      // Also replaces the transport's abort error with the reason for the abort.
      assertCurrent();
    }
  } finally {
    // Runs on success and failure alike, so no watcher outlives the call. The closing abort also
    // ends whatever still listens to the signal.
    stopWatchingStore?.();
    stopWatchingHosts();
    release();
    abort();
  }
}
