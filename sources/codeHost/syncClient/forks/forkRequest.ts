/** Copies a session's history up to one message into the request that creates the fork. */
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { prepareForkMetadata } from "@zanvo/zoda/projection/messages/forkMetadata";
import { validateForkHistory } from "@zanvo/zoda/projection/messages/forkValidation";
import type { ForkConversationOptions } from "@zanvo/zoda/records/conversationFork";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import type { ReadContext } from "../readContext";
import { fetchMessagesAfter } from "../transcripts/messagePages";
import { ciphertextOf, type WireMessageRow } from "../transcripts/wireMessageRow";
import { jsonRequest } from "../wireValues";
import { type ForkArtifact, prepareForkArtifacts } from "./forkArtifacts";

/**
 * Positions start at 1 without gaps, so the selected position is also the number of messages to
 * copy and can be checked before anything is fetched.
 */
const MAX_FORK_MESSAGES = 4096;
/**
 * Measured as the string length of the JSON body, in UTF-16 units and not in bytes.
 */
const MAX_REQUEST_CHARS = 16_777_216;
const TOO_LARGE = "This conversation is too large to fork on this device.";

export interface ForkAction extends ForkConversationOptions {
  readonly sessionId: string;
  readonly owner: ReadContext;
}

export interface PreparedFork {
  /**
   * The id of the last copied message. The response has to name the same one.
   */
  readonly sourceMessageId: string;
  readonly request: RequestInit;
}

/** Awaits one step of a fork. An account change overrides its result and its failure. */
export function forkStep<Result>(
  core: SyncClientCore,
  { owner }: ForkAction,
  step: Promise<Result>,
): Promise<Result> {
  // Throwing inside finally replaces either outcome, while returning normally lets the step's own
  // result or error through.
  return step.finally(() => {
    if (core.isCurrentReadContext(owner)) return;
    throw new Error("The active account changed. Reopen the conversation before forking.");
  });
}

/**
 * Does all the work that can fail locally before anything is posted: it refreshes the source,
 * reads and checks the history, rewrites file addresses and encrypts. Each awaited step goes
 * through forkStep, so an account change stops the work at the next step.
 */
export async function prepareFork(
  core: SyncClientCore,
  action: ForkAction,
  refreshSource: () => Promise<unknown>,
): Promise<PreparedFork> {
  const { sessionId, operationId, messageSeq, owner } = action;
  if (messageSeq > MAX_FORK_MESSAGES) throw new Error(TOO_LARGE);
  // Has to come first, as the open-turn check and the metadata version sent below are read from
  // the session after this refresh.
  await forkStep(core, action, refreshSource());
  const { encryption } = core;
  const session = core.session(sessionId);
  const key = core.sessionKey(sessionId);
  if (!session || !encryption || !key) {
    throw new Error("Conversation encryption is unavailable. Reconnect and try again.");
  }
  if (hasOpenTurn(session)) throw new Error("Wait for the current turn to finish before forking.");
  const { metadata, runtimeMode } = prepareForkMetadata(session.metadata);

  const history = await forkStep(core, action, readHistory(core, action, key));
  // The server of the captured owner takes precedence, because it decides which absolute addresses
  // count as the server's own.
  const serverUrl = owner.ownerScope?.serverUrl ?? core.deps.getServerUrl();
  const { records, artifacts } = prepareForkArtifacts(history.records, serverUrl);
  assertFilesReadable(artifacts, session, runtimeMode);
  // Validation sees the rewritten records, together with the refs that were found in them.
  validateForkHistory(records, new Set(artifacts.map(({ ref }) => ref)));

  const fork = await forkStep(core, action, encryption.createConversationForkEncryption());
  // The metadata goes in first, so the first ciphertext is its own and the rest line up with the
  // rows: the message at position 1 gets ciphertexts[0]. Changing the order on one side only would
  // attach contents to the wrong messages.
  const encrypting = fork.encryptRecords([metadata, ...records]);
  const [metadataCiphertext, ...ciphertexts] = await forkStep(core, action, encrypting);
  const request = jsonRequest("POST", {
    operationId,
    sourceMessageId: history.sourceMessageId,
    sourceSeq: messageSeq,
    expectedMetadataVersion: session.metadataVersion,
    runtimeMode,
    metadata: metadataCiphertext,
    dataEncryptionKey: fork.dataEncryptionKey,
    ...(artifacts.length > 0 && { artifacts }),
    messages: history.rows.map((row, index) => ({
      sourceMessageId: row.id,
      sourceSeq: row.seq,
      sourceCiphertext: row.content.c,
      contentCiphertext: ciphertexts[index],
    })),
  });
  // The size is known only now, after encryption and serialization.
  if (request.body.length > MAX_REQUEST_CHARS) throw new Error(TOO_LARGE);
  return { sourceMessageId: history.sourceMessageId, request };
}

async function readHistory(
  core: SyncClientCore,
  { sessionId, messageSeq, owner }: ForkAction,
  key: SessionEncryption,
): Promise<{ rows: WireMessageRow[]; records: UnknownRecord[]; sourceMessageId: string }> {
  // Reads from the start of the conversation, after position 0, up to the selected message.
  const rows = await fetchMessagesAfter(core.readsFor(owner), sessionId, 0, messageSeq);
  const source = rows[messageSeq - 1];
  // Rows must run 1, 2, 3 and so on, each with a ciphertext. Rows 1 and 3 fail because the second
  // should be 2, and a history that ends early has no source row.
  if (!source || !rows.every((row, index) => row.seq === index + 1 && ciphertextOf(row))) {
    throw new Error(
      "The complete selected conversation history could not be read. Nothing was forked.",
    );
  }
  // A row that yields nothing becomes undefined, which the check below refuses, so no message is
  // silently dropped from the fork.
  const records = (await key.decryptMessages(rows)).map((row) => row?.content);
  if (!records.every(isRecord)) {
    throw new Error("Some conversation history cannot be decrypted. Nothing was forked.");
  }
  return { rows, records, sourceMessageId: source.id };
}

function assertFilesReadable(
  artifacts: readonly ForkArtifact[],
  session: Session,
  runtimeMode: string,
): void {
  // A file event always sets a name, so it needs file tools, as does a link through a session. A
  // file known only by its short path does not.
  const needsFileTools = artifacts.some((file) => file.expectedName || file.referencedSessionId);
  const hasFileTools =
    runtimeMode !== "plain-chat" && session.kind === "zoda" && session.workspaceId;
  if (!needsFileTools || hasFileTools) return;
  throw new Error(
    "Generated-file forks need a code workspace with file tools. This chat history format cannot provide readable generated-file context. Nothing was forked.",
  );
}
