/** Lists every request that waits for the user, and marks those that must be reviewed in the app. */
import { type ReadOwnerScope, sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { asArray, asRecord, isRecord, nullableString, textOf } from "@zanvo/zoda/lib/records";
import {
  approvalRequestFingerprint,
  summarizeApprovalRequest,
} from "@zanvo/zoda/notifications/live/approvalRequests";
import { isZanvoLiveCandidateSession } from "@zanvo/zoda/notifications/live/liveSnapshot";
import type { ZanvoLiveApprovalCandidate } from "@zanvo/zoda/notifications/live/liveTypes";
import { isGateTool, PERMISSION_GATE_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { namesInput } from "@zanvo/zoda/projection/messages/toolValues";
import type { PendingPermissionGate } from "@zanvo/zoda/projection/turns/permissionGates";
import {
  readTranscript,
  type TranscriptReading,
} from "@zanvo/zoda/projection/turns/readTranscript";
import { structuredQuestionFromMessage } from "@zanvo/zoda/projection/turns/structuredQuestion";
import {
  eventKindOf,
  isToolMessage,
  type ToolMessage,
} from "@zanvo/zoda/projection/turns/toolCallGroups";
import type { Session } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type {
  SessionMessagesLoadState,
  ZanvoZodaStoreState,
} from "@zanvo/zoda/records/storeSnapshot";

const BROWSER_TOOL = "znv_browser_open";
/**
 * Matches the whole tool name in any case. These requests need more than a yes, such as reading a
 * plan or answering a question.
 */
const REVIEW_ONLY_TOOLS = /^(?:zoda_plan_review|ExitPlanMode|AskUserQuestion|znv_ask)$/i;
const MAX_GATE_ID_LENGTH = 256;
/** Characters that hide or reorder text. */
const DECEPTIVE_CHARACTERS = /[\p{Cc}\u061C\u200B-\u200F\u2028-\u202E\u2060\u2066-\u2069\uFEFF]/u;
/**
 * `\w` covers only ASCII here, so look-alike letters and blanks fail.
 */
const PLAIN_GATE_ID = /^[\w.:-]+$/;
/**
 * The path must be absolute, and group 1 holds it. Matching is greedy, so only the last colon and
 * number are cut off: "zoda:edit:/src/a:1:2" yields "/src/a:1".
 */
const FILE_CHANGE_GATE_ID =
  /^zoda:(?:write_file|edit|apply_patch):((?:[A-Za-z]:[/\\]|\\\\|\/).*):\d+$/;
const PATH_FIELDS = new Set(["path", "file_path", "filePath"]);
/**
 * Fields that change nothing beyond the content of the named file. `changedFile` gives up on a
 * field that it does not know.
 */
const CONTENT_FIELDS = new Set([
  "content",
  "old_string",
  "new_string",
  "oldText",
  "newText",
  "replace_all",
]);
/** The lines of a patch that name a file. A change of its mode alone has only the "diff" line. */
const PATCHED_FILE =
  /^[ \t]*(?:\*\*\* (?:(?:Add|Update|Delete) File|Move to):|(?:---|\+\+\+) (?:[ab]\/)?|diff --git .* b\/|(?:rename|copy) (?:from|to) )[ \t]*(.*)$/gim;

/**
 * The session id is added at the end, because requests are merged within one session, where the
 * request id alone identifies them.
 */
type Candidate = Omit<ZanvoLiveApprovalCandidate, "sessionId">;

/**
 * Takes the sessions that await the user and combines two sources for each: the requests in the
 * agent state and the gates and questions in the transcript. A request leaves here as approvable
 * only if no source asks for review.
 */
export function projectZanvoLiveApprovals(
  state: ZanvoZodaStoreState,
  owner: ReadOwnerScope,
  now: number,
): ZanvoLiveApprovalCandidate[] {
  const owned = ownedState(state, owner);
  return [...state.sessions.values()]
    .filter(
      (session) => session.attention === "awaiting" && isZanvoLiveCandidateSession(session, false),
    )
    .flatMap((session) => {
      const transcript = state.sessionMessages.get(session.id);
      // A transcript that is not loaded, not current or not this owner's is replaced by an empty
      // one. The agent state's requests are then still listed, but no gate can settle or
      // contradict them.
      const trusted = owned && transcript?.isLoaded && isCurrent(transcript.loadState);
      return sessionCandidates(session, trusted ? transcript.messages : [], now).map(
        (candidate) => ({
          sessionId: session.id,
          ...candidate,
        }),
      );
    });
}

/** A transcript stays usable while it is refreshed, unless the load before that has failed. */
function isCurrent({ status, error }: SessionMessagesLoadState): boolean {
  return status === "ready" || (status === "refreshing" && error === null);
}

/** Whether the store's sessions were loaded for exactly this account, server, epoch and host. */
export function ownedState(state: ZanvoZodaStoreState, owner: ReadOwnerScope): boolean {
  // The ids must be filled in first, since two scopes that both lack an account could otherwise
  // compare as equal.
  return (
    Boolean(owner.accountId && owner.serverUrl && owner.hostScopeId) &&
    state.isDataReady &&
    state.accountEpoch === owner.runtimeEpoch &&
    sameReadOwnerScope(state.resourceStates.sessions.ownerScope, owner)
  );
}

function sessionCandidates(
  session: Session,
  messages: readonly StoreMessage[],
  now: number,
): Candidate[] {
  const transcript = readTranscript(messages);
  const gates = transcript.pendingGates(now);
  const starts = messages
    .filter(isToolMessage)
    .filter((message) => eventKindOf(message) === "tool-call-start");
  // One gate can have several start messages, which `gateCandidate` compares with each other.
  const startsOf = (id: string) => starts.filter(({ tool }) => tool.id === id);
  // The agent state may still list a request that the transcript shows as answered or expired.
  const isSettled = (id: string) =>
    startsOf(id).some(({ tool }) => isGateTool(tool.name)) && !gates.some((gate) => gate.id === id);

  // The order matters, because the later of two agreeing candidates replaces the earlier one. A
  // gate thus supplies the summary and the fingerprint in place of the agent state's entry.
  return mergeByRequestId([
    ...agentStateCandidates(session).filter(({ requestId }) => !isSettled(requestId)),
    ...gates.map((gate) => gateCandidate(gate, startsOf(gate.id), transcript)),
    ...questionCandidates(transcript.invocations),
  ]);
}

/** Two sources that disagree about a request make it review only. */
function mergeByRequestId(candidates: readonly Candidate[]): Candidate[] {
  const merged = new Map<string, Candidate>();
  for (const next of candidates) {
    // If the agent state says `ls` and the gate with the same id says `rm`, the first request is
    // kept and becomes review only. The mark sticks: a third candidate that agrees with the kept
    // one cannot lift it.
    const known = merged.get(next.requestId);
    // A request can be long, and its fingerprint slow: it is compared only with another one.
    const agree =
      !known ||
      approvalRequestFingerprint(known.request) === approvalRequestFingerprint(next.request);
    merged.set(
      next.requestId,
      agree
        ? { ...next, reviewOnly: known?.reviewOnly || next.reviewOnly }
        : { ...known, reviewOnly: true },
    );
  }
  return [...merged.values()];
}

/**
 * Sets no fingerprint. One is added only when an agreeing gate replaces the entry in
 * `mergeByRequestId`.
 */
function agentStateCandidates({ agentState }: Session): Candidate[] {
  return Object.entries(asRecord(agentState?.requests)).map(([requestId, request]) => {
    const fields = asRecord(request);
    const tool = nullableString(fields.tool) ?? "";
    // The native marker can sit on the request or in its arguments. This line checks the first,
    // `requiresReview` the second.
    const reviewOnly =
      fields.nativeRuntimeApproval === true || requiresReview(tool, requestId, fields.arguments);
    const summary = summarizeApprovalRequest(request, changedFile(requestId, fields.arguments));
    return { requestId, request, reviewOnly, summary };
  });
}

function gateCandidate(
  gate: PendingPermissionGate,
  starts: readonly ToolMessage[],
  transcript: TranscriptReading,
): Candidate {
  const [first, ...repeats] = starts;
  // The tool's name on the gate itself is the generic gate tool, and the text of the message tells
  // which tool asks.
  const tool = first?.text?.trim() ?? "";
  const request = { tool, arguments: gate.toolInput };
  // Each condition can only take approval away. Without a start message the first one fails, so
  // such a gate is review only. Repeated starts must match the first in all that `startIdentity`
  // covers, or it would be unclear which version the user approves.
  const approvable =
    first?.tool.name === PERMISSION_GATE_TOOL &&
    tool !== "" &&
    isApprovableGateId(gate.id) &&
    !requiresReview(tool, gate.id, gate.toolInput) &&
    !omitsInputOfItsCall(gate, transcript) &&
    repeats.every((start) => startIdentity(start) === startIdentity(first));
  // The fingerprint also covers the turn, the agent and the times, so the same command asked again
  // later gets another one. `mergeByRequestId` compares bare requests instead, because the agent
  // state's entry has none of these extra values.
  return {
    requestId: gate.id,
    request,
    reviewOnly: !approvable,
    summary: summarizeApprovalRequest(request, changedFile(gate.id, gate.toolInput)),
    fingerprint: approvalRequestFingerprint({
      tool,
      arguments: {
        input: gate.toolInput,
        description: gate.toolDescription,
        agent: gate.agentId,
        turn: first?.turn,
        createdAt: gate.createdAt,
        expiresAt: gate.expiresAt,
      },
    }),
  };
}

/** The summary of such a gate names only the tool, so the user would approve a command unseen. */
function omitsInputOfItsCall(
  { id, toolInput }: PendingPermissionGate,
  transcript: TranscriptReading,
): boolean {
  return !namesInput(toolInput) && namesInput(transcript.requestedInput(id));
}

function questionCandidates(invocations: readonly StoreMessage[]): Candidate[] {
  // Answered questions are left out. A pending one needs an answer rather than a yes, so it is
  // review only.
  return invocations.flatMap((message) => {
    const question = structuredQuestionFromMessage(message);
    if (question?.state !== "pending") return [];
    const request = { tool: "znv_ask", arguments: question };
    return [{ requestId: question.requestId, reviewOnly: true, request }];
  });
}

function requiresReview(tool: string, requestId: string, input: unknown): boolean {
  // The browser tool is the one case that depends on the input: it can be approved directly only
  // when its address shows plainly where it leads.
  return (
    /^zoda:plan:/i.test(requestId) ||
    REVIEW_ONLY_TOOLS.test(tool) ||
    asRecord(input).nativeRuntimeApproval === true ||
    (tool === BROWSER_TOOL && !isPlainAddress(input))
  );
}

function isApprovableGateId(id: string): boolean {
  // The check for deceptive characters is needed for the file form, whose path may contain almost
  // anything. "zoda:bash:1" passes as a plain id, and "zoda:edit:/src/my file.ts:3" passes only
  // through the file form because of its blank.
  return (
    id.length <= MAX_GATE_ID_LENGTH &&
    !DECEPTIVE_CHARACTERS.test(id) &&
    (PLAIN_GATE_ID.test(id) || FILE_CHANGE_GATE_ID.test(id))
  );
}

/**
 * Covers what a user would judge the request by, plus its times, so a repeated start that differs
 * in its input or expiry does not pass as the same request.
 */
function startIdentity({ text, tool, agent, turn, createdAt }: ToolMessage): string {
  const { description, permission } = tool;
  const input = tool.input ?? tool.arguments;
  return approvalRequestFingerprint({
    tool: text,
    arguments: { input, description, agent, turn, createdAt, expiresAt: permission?.expiresAt },
  });
}

/** The file that the gate's id names, unless the input does more than to change its content. */
function changedFile(gateId: string, input: unknown): string | undefined {
  // For "zoda:edit:/src/a.ts:3" this is "/src/a.ts". Ids of other tools name no file, and their
  // summary gets none.
  const file = FILE_CHANGE_GATE_ID.exec(gateId)?.[1];
  if (!file) return undefined;
  // The input and the entries of its `edits` are held to the same rules, so an entry cannot name
  // another file unnoticed.
  const changes = [input, ...asArray(asRecord(input).edits)].map(asRecord);
  const changesOnlyIt = changes.flatMap(Object.entries).every(([name, value]) => {
    if (PATH_FIELDS.has(name)) return namesFile(file, String(value));
    // Only the shape is checked here, as the fields of the entries are already part of `changes`.
    if (name === "edits") return Array.isArray(value) && value.every(isRecord);
    if (name !== "patch") return CONTENT_FIELDS.has(name);
    // A patch can touch several files, so each line that names one must name this file. A rename
    // fails because its other path differs.
    return [...String(value).matchAll(PATCHED_FILE)].every(([, path = ""]) =>
      namesFile(file, path.trimEnd()),
    );
  });
  return changesOnlyIt ? file : undefined;
}

/** The path may be relative to a folder that is not known here. */
function namesFile(file: string, path: string): boolean {
  // "./src/a.ts" becomes "src/a.ts" and matches "/home/src/a.ts". The separator in front keeps
  // "rc/a.ts" from matching as a mere tail of a folder name.
  const relative = path.replace(/^\.[/\\]/, "");
  return file === path || [`/${relative}`, `\\${relative}`].some((end) => file.endsWith(end));
}

/** A login in front of the host could pass for the host. */
function isPlainAddress(input: unknown): boolean {
  // A missing or unparsable address needs review, and the `canParse` check keeps `new URL` from
  // throwing.
  const address = textOf(asRecord(input), "url") ?? "";
  if (!URL.canParse(address)) return false;
  const { host, username, password } = new URL(address);
  // "about:blank" parses but has an empty host, so it is not plain either.
  return host !== "" && username === "" && password === "";
}
