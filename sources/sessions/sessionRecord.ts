/** Reads the session rows that arrive without decryption: those of the bootstrap and the plain list. */
import {
  asRecord,
  definedFields,
  isFilledText,
  isRecord,
  nullableString,
  numberOr,
  recordOrNull,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { isReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import type {
  ExecutionTarget,
  Session,
  SessionSummary,
  ThoughtMode,
} from "@zanvo/zoda/records/session";
import { normalizeAgentRuntimeBinding } from "./agentRuntimeBinding";

/** Throws for a missing id or an invalid runtime binding; any other bad field takes its default. */
export function normalizeSession(value: unknown): Session {
  const row = asRecord(value);
  if (!isFilledText(row.id)) throw new Error("Server response is missing 'id'.");
  const createdAt = timestampOr(row.createdAt, Date.now());
  const updatedAt = timestampOr(row.updatedAt, createdAt);
  const active = row.active === true;
  return {
    id: row.id,
    seq: numberOr(row.seq, updatedAt),
    createdAt,
    updatedAt,
    active,
    archived: row.archived === true,
    activeAt: timestampOr(row.activeAt, updatedAt),
    lastMessageAt: timestampOr(row.lastMessageAt, 0) || null,
    lastMessagePreview: nullableString(row.lastMessagePreview),
    metadata: recordOrNull(row.metadata),
    metadataVersion: numberOr(row.metadataVersion, 0),
    agentState: recordOrNull(row.agentState),
    agentStateVersion: numberOr(row.agentStateVersion, 0),
    thinking: row.thinking === true,
    thinkingAt: timestampOr(row.thinkingAt, 0),
    presence: active ? "online" : 0,
    workspaceId: nullableString(row.workspaceId),
    projectId: nullableString(row.projectId),
    executionEnvironmentId: nullableString(row.executionEnvironmentId),
    agentRuntime: normalizeAgentRuntimeBinding(row.agentRuntime),
    continuationSourceSessionId: nullableString(row.continuationSourceSessionId),
    executionTarget: normalizeExecutionTarget(row.executionTarget),
    kind: nullableString(row.kind),
    parentSessionId: nullableString(row.parentSessionId),
    workflowRunId: nullableString(row.workflowRunId),
    draft: nullableString(row.draft),
    modelMode: nullableString(row.modelMode),
    thoughtMode: normalizeThoughtMode(row.thoughtMode),
    latestUsage: recordOrNull(row.latestUsage),
    ...(Array.isArray(row.todos) && { todos: row.todos }),
  };
}

/**
 * Cuts a row of an encrypted account down to what the server may say in clear. It could forge settings
 * that the client would then encrypt itself, and versions that keep the decrypted records out.
 */
export function rowInClear(value: unknown): UnknownRecord {
  const row = asRecord(value);
  const { title, summary } = asRecord(row.metadata);
  return {
    ...row,
    metadata: isRecord(row.metadata) ? definedFields({ title, summary }) : null,
    metadataVersion: 0,
    agentState: null,
    agentStateVersion: 0,
  };
}

export function normalizeExecutionTarget(value: unknown): ExecutionTarget | null {
  const target = asRecord(value);
  if (target.kind === "browser-sandbox") return { kind: "browser-sandbox" };
  const machineId = textOf(target, "machineId");
  return target.kind === "registered-machine" && machineId
    ? { kind: "registered-machine", machineId }
    : null;
}

export function normalizeThoughtMode(value: unknown): ThoughtMode | null {
  return value === "off" || isReasoningEffortLevel(value) ? value : null;
}

/** A session has a machine only when it also has an execution environment. */
export function sessionMachineId(session: Session | null | undefined): string | null {
  return session?.executionEnvironmentId && session.executionTarget?.kind === "registered-machine"
    ? session.executionTarget.machineId
    : null;
}

/** Who pays for the session's model. The configuration's choice wins, even when it is "none". */
export function selectedIntegrationAccount(session: Session | null | undefined): string | null {
  const metadata = asRecord(session?.metadata);
  const config = asRecord(metadata.zodaConfig);
  return nullableString(
    (Object.hasOwn(config, "integrationAccountId") ? config : metadata).integrationAccountId,
  );
}

export function toSessionSummary(session: Session): SessionSummary {
  const { id, metadata } = session;
  return {
    id,
    title: nullableString(metadata?.title) ?? nullableString(asRecord(metadata?.summary).text),
    machineId: sessionMachineId(session),
    workspaceId: session.workspaceId ?? null,
    metadata,
  };
}
