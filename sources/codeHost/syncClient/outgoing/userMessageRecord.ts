/** Builds the plaintext record of a user's message, with the modes that the agent should use for it. */
import {
  asRecord,
  definedFields,
  isRecord,
  trimmedOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { isReasoningEffortLevel } from "@zanvo/zoda/modelCatalog/reasoningEffort";
import { acceptedOutboundModel } from "@zanvo/zoda/projection/messages/turnRoutes";
import type { UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import { isNativeRuntime } from "@zanvo/zoda/sessions/agentRuntimeBinding";

const SENT_FROM = "zanvo-code-standalone";

export interface UserMessageRecord {
  readonly role: "user";
  readonly content: { readonly type: "text"; readonly text: string };
  readonly meta: UnknownRecord;
}

/**
 * A null model stands for the "default" selection. A null thinking value means that there is no
 * level to send, and the record builder turns it into undefined.
 */
export interface MessageModeMeta {
  readonly permissionMode: string;
  readonly model: string | null;
  readonly thinking: string | null;
}

/**
 * A native runtime receives only the sender and the display text, without modes or the caller's
 * `meta`. For others the caller's `meta` is spread over the session's modes, so a session on model
 * "a" with "b" in `options.meta` sends "b". The work item comes after that spread, and even an
 * undefined one replaces the caller's value.
 */
export function buildUserMessageRecord(
  session: Session,
  text: string,
  options: UserMessageOptions = {},
): UserMessageRecord {
  // An empty display text counts as none.
  const displayText = options.displayText || undefined;
  const { permissionMode, model, thinking } = resolveMessageModeMeta(session);
  const meta = isNativeRuntime(session.agentRuntime)
    ? { sentFrom: SENT_FROM, displayText }
    : {
        sentFrom: SENT_FROM,
        permissionMode,
        model,
        thinking: thinking || undefined,
        displayText,
        routed: options.routed,
        ...options.meta,
        // Last on purpose: only the session's own selection may name a work item.
        workItemId: trimmedOrNull(zodaConfigOf(session).selectedWorkItemId) ?? undefined,
      };
  return { role: "user", content: { type: "text", text }, meta: definedFields(meta) };
}

export function resolveMessageModeMeta(session: Session): MessageModeMeta {
  // The configured model goes before the session's own: " m1 " in the config and "m2" on the
  // session give "m1". If both are empty, "default" results and becomes null below.
  const model = trimmedOrNull(zodaConfigOf(session).modelMode) ?? (session.modelMode || "default");
  return {
    permissionMode: session.uncertainPermissionMode || session.permissionMode || "default",
    model: model === "default" ? null : model,
    thinking: resolveThinking(session),
  };
}

/** The model to show for the turn that a message starts; null when it is not known beforehand. */
export function activeOutboundModel(requestedModel: unknown, session: Session): string | null {
  // Case and outer spaces do not matter, so " Auto " counts too. A native runtime also gives null,
  // as its record carries no model.
  const isAuto = trimmedOrNull(requestedModel)?.toLowerCase() === "auto";
  if (isAuto || isNativeRuntime(session.agentRuntime)) return null;
  return acceptedOutboundModel(requestedModel, resolveMessageModeMeta(session).model);
}

/**
 * Either sign is enough, and absent metadata gives false.
 */
export function isZodaSession(metadata: UnknownRecord | null | undefined): boolean {
  return metadata?.flavor === "zanvo-code" || isRecord(metadata?.zodaConfig);
}

/**
 * Outside Zoda sessions the thought mode passes unchecked. In a Zoda session the configured effort
 * goes first, and the thought mode steps in only if it is a known level. An unknown effort with an
 * unknown thought mode gives null.
 */
function resolveThinking(session: Session): string | null {
  if (!isZodaSession(session.metadata)) return session.thoughtMode ?? null;
  const effort = zodaConfigOf(session).reasoningEffort;
  if (effort === "auto" || isReasoningEffortLevel(effort)) return effort;
  return isReasoningEffortLevel(session.thoughtMode) ? session.thoughtMode : null;
}

function zodaConfigOf(session: Session): UnknownRecord {
  return asRecord(session.metadata?.zodaConfig);
}
