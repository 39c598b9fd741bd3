/** The routes of sessions, their messages, queues and forks, and the control of their agents. */
import * as v from "valibot";
import type { AgentLink, HostedAccount } from "./hostedAccount";
import { DEFAULT_MODEL } from "./models";
import type { AccountRoutes, Call } from "./routes";
import type { SessionPlacement, StoredSession } from "./storedSession";

/**
 * A larger `limit` is cut to this without an error, so a client that asks for 2000 rows gets at
 * most 500 and has to follow `hasMore`.
 */
const MAX_PAGE_ROWS = 500;

const text = v.pipe(v.string(), v.nonEmpty());
/**
 * Versions and seqs are compared with `!==` and used as counts, so fractions, negative numbers and
 * integers too large to be exact are refused here.
 */
const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0));
const sealedMessage = v.object({ localId: text, content: text });

const startSchema = v.object({
  execution_environment_id: text,
  plain_chat: v.optional(v.boolean(), false),
  workspace_id: v.optional(text),
  cwd: v.optional(v.string()),
  model: v.optional(text, DEFAULT_MODEL),
  permission_mode: v.optional(text, "default"),
});
/**
 * `explicitUserInputLocalIds` points at `localId` values of the same request. An id that matches
 * none of them has no effect.
 */
const postSchema = v.object({
  messages: v.array(sealedMessage),
  explicitUserInputLocalIds: v.optional(v.array(text), []),
});
const forkSchema = v.object({
  operationId: text,
  sourceMessageId: text,
  sourceSeq: count,
  expectedMetadataVersion: count,
  metadata: text,
  dataEncryptionKey: text,
  messages: v.array(
    v.object({ sourceMessageId: text, sourceCiphertext: text, contentCiphertext: text }),
  ),
});
const permissionAnswerSchema = v.object({
  request_id: text,
  decision: v.picklist(["allow", "allow_for_session", "allow_all_edits", "deny", "abort"]),
  reason: v.optional(v.string()),
});
/**
 * A missing `choice_id` or `text` becomes null, so the agent gets one form for "not given".
 */
const questionAnswerSchema = v.object({
  request_id: text,
  response_type: v.literal("user_input"),
  state: v.picklist(["answered", "cancelled"]),
  choice_id: v.nullish(v.string(), null),
  text: v.nullish(v.string(), null),
});

type SessionCall = Call<HostedAccount>;

/**
 * Handlers that take a body await it before they look up the session. From the lookup on they run
 * without a pause, so the session cannot be deleted between the check and the change.
 */
export const sessionRoutes: AccountRoutes<HostedAccount> = {
  "GET /v1/sessions": ({ account }) => ({
    sessions: account.sessions.list().map((session) => session.toRow()),
  }),

  "GET /v1/sessions/:id": (call) => ({ session: read(call).toRow() }),

  "DELETE /v1/sessions/:id": async (call) => {
    // An unknown id is refused before the machine is asked to forget anything. The store drops the
    // session last, so if `forgetSession` fails the session is still listed and the delete can be
    // repeated.
    const { id } = read(call);
    await call.account.machine.forgetSession(id);
    call.account.sessions.delete(id);
    return { success: true };
  },

  "POST /v1/sessions/:id/archive": async (call) => {
    const { archived } = await call.body(v.object({ archived: v.boolean() }));
    write(call).setArchived(archived);
    return { success: true };
  },

  "PATCH /v1/sessions/:id/metadata": async (call) => {
    const body = await call.body(v.object({ metadata: text, expectedVersion: count }));
    write(call).writeMetadata(body.metadata, body.expectedVersion);
    // `writeMetadata` throws unless the expected version was the current one, so the new version
    // is exactly one higher.
    return { metadataVersion: body.expectedVersion + 1 };
  },

  "GET /v3/sessions/:id/messages": (call) => {
    // The seq of a row is its position, counted from 1.
    const { messages } = read(call);
    // Row n sits at index n - 1, so the last seq that the client has is also the index of the next
    // row. With `after_seq=100&limit=50` the slice is 100 to 150, which holds seqs 101 to 150, and
    // `hasMore` is true from 151 rows on. A missing or unreadable `after_seq` starts at the first
    // row.
    const after = Math.max(0, Number(call.query.get("after_seq")) || 0);
    const end = after + Math.min(Number(call.query.get("limit")) || 100, MAX_PAGE_ROWS);
    return { messages: messages.slice(after, end), hasMore: end < messages.length };
  },

  "GET /v3/sessions/:id/messages/by-local-id": (call) => {
    const message = read(call).findMessage(call.query.get("local_id") ?? "");
    // An unknown local id is no error: the client may ask before its message has arrived.
    return message ? { message } : { pending: true };
  },

  "POST /v3/sessions/:id/messages": async (call) => {
    const { messages, explicitUserInputLocalIds } = await call.body(postSchema);
    const session = write(call);
    return {
      messages: messages.map(({ localId, content }) => {
        const row = session.append(content, localId);
        // Other rows are stored and announced, but the agent is not told of them here.
        if (explicitUserInputLocalIds.includes(localId)) agentOf(call).accept(row);
        return row;
      }),
    };
  },

  "GET /v3/sessions/:id/queued-messages": (call) => ({ messages: queueOf(call).list() }),

  "POST /v3/sessions/:id/queued-messages": async (call) => {
    const { localId, content } = await call.body(sealedMessage);
    return { message: queueOf(call).add(localId, content) };
  },

  "PATCH /v3/sessions/:id/queued-messages/:entry": async (call) => {
    const edit = await call.body(
      v.object({ content: text, version: count, position: v.optional(v.number()) }),
    );
    return { message: queueOf(call).edit(call.param("entry"), edit) };
  },

  "DELETE /v3/sessions/:id/queued-messages/:entry": (call) => {
    queueOf(call).remove(call.param("entry"), Number(call.query.get("version")));
    return { success: true };
  },

  "POST /v3/sessions/:id/queued-messages/:entry/send-now": (call) => {
    const message = queueOf(call).send(call.param("entry"));
    // The agent gets the message that `send` returned, so the queue has to come first.
    agentOf(call).accept(message);
    return { message };
  },

  "POST /v3/sessions/:id/forks": async (call) => {
    const request = await call.body(forkSchema);
    const { sourceMessageId, sourceSeq } = request;
    // For a new fork, `checkFork` has made sure that the request holds exactly `sourceSeq`
    // messages. A fork at seq 12 therefore copies 12 rows, and the one number serves as fence and
    // as count.
    return {
      ...call.account.sessions.fork(call.param("id"), request),
      sourceSessionId: call.param("id"),
      sourceMessageId,
      sourceSeq,
      copiedHistoryFence: sourceSeq,
      historyCount: sourceSeq,
    };
  },

  "POST /v1/agent-sessions": startSession,

  "POST /v1/agent-sessions/:id/resume": (call) => {
    const session = write(call);
    const resumed = !session.isActive;
    // Only a stopped session changes. Setting an active one to idle would wipe out that its agent
    // is thinking.
    if (resumed) session.setActivity("idle");
    return { session_id: session.id, resumed };
  },

  "POST /v1/agent-sessions/:id/abort": async (call) => {
    await agentOf(call).stop();
    return { ok: true };
  },

  "POST /v1/agent-sessions/:id/permission/answer": async (call) => {
    // `v.object` drops keys that its schema does not name, so `decision` is present in the result
    // only if the permission schema matched.
    const answer = await call.body(v.union([questionAnswerSchema, permissionAnswerSchema]));
    const agent = agentOf(call);
    if ("decision" in answer) {
      const { request_id, ...decision } = answer;
      return { ok: agent.answer(request_id, decision) };
    }
    // From here on `text` is the typed answer and hides the schema of the same name.
    const { request_id, state, choice_id: choiceId, text } = answer;
    const ok = agent.answer(request_id, { state, choiceId, text });
    return ok ? { ok } : { ok, error: "stale" };
  },

  "POST /v1/agent-sessions/:id/permission-mode": async (call) => {
    const { mode } = await call.body(v.object({ mode: text }));
    agentOf(call).setPermissionMode(mode);
    return { ok: true };
  },
};

async function startSession({ account, body }: SessionCall): Promise<object> {
  const { machine, sessions, workspaces } = account;
  const start = await body(startSchema);
  const environment = workspaces.requireEnvironment(start.execution_environment_id);
  // A plain chat ignores `workspace_id`. Otherwise a missing id means the initial workspace, and
  // an unknown one is refused with 404.
  const workspace = start.plain_chat
    ? null
    : workspaces.get(start.workspace_id ?? workspaces.initial.id);
  const placement: SessionPlacement = {
    kind: workspace ? "zoda" : "plain-chat",
    workspaceId: workspace?.id ?? null,
    projectId: workspace?.projectId ?? null,
    executionEnvironmentId: environment.id,
    executionTarget: { kind: "registered-machine", machineId: machine.id },
  };
  // The session is created only after the machine has delivered the ciphertexts, so a failure here
  // leaves nothing in the store. `cwd` is null for a plain chat, and an empty `cwd` falls back to
  // the workspace's folder.
  const ciphertexts = await machine.prepareSession(placement, {
    cwd: workspace && (start.cwd || workspace.cwd),
    model: start.model,
    permissionMode: start.permission_mode,
  });
  return {
    session_id: sessions.create(placement, ciphertexts).id,
    workspace_id: placement.workspaceId,
    project_id: placement.projectId,
    kind: placement.kind,
  };
}

/**
 * For reads, a deleted session is as unknown as one that never existed: both give 404.
 */
function read({ account, param }: SessionCall): StoredSession {
  return account.sessions.get(param("id"));
}

function write({ account, param }: SessionCall): StoredSession {
  return account.sessions.getForWriting(param("id"));
}

function queueOf({ account, param }: SessionCall) {
  return account.sessions.queueOf(param("id"));
}

/**
 * Goes through `write`, so steering the agent of a deleted session gives 410, whereas `queueOf`
 * alone gives 404.
 */
function agentOf(call: SessionCall): AgentLink {
  return call.account.machine.agentOf(write(call), queueOf(call));
}
