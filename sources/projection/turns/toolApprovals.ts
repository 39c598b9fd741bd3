/** Folds each permission gate, waiting or answered, into the tool call that it guards. */
import { isRecord, stringifyJson } from "@zanvo/zoda/lib/records";
import type { StoreMessage, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "../messages/fieldReaders";
import { isSubagent } from "../messages/subagents";
import { namesInput } from "../messages/toolValues";
import { expiredPermission, guardedToolName } from "./gateOutcomes";
import {
  isToolMessage,
  type TerminalTurns,
  type ToolCallGroup,
  type ToolMessage,
  turnEndedAfter,
} from "./toolCallGroups";

/**
 * One gate's request, ready to be matched against the calls in the output. A null `turn` or
 * `agent` sets no limit, so such an approval may match a call of any turn or agent.
 */
export interface ToolApproval {
  readonly turn: string | null;
  readonly agent: string | null;
  readonly guardedTool: string;
  readonly input: unknown;
  readonly createdAt: number;
  readonly permission: ToolPermission;
}

/**
 * A call that an approval may belong to. `index` is its place in the output, where the replacement
 * is written. `message` is the call as it stood when the index was built, so a second approval
 * that picks the same call replaces the permission of the first.
 */
interface Candidate {
  readonly index: number;
  readonly message: ToolMessage;
}

const COVERAGE_KEY = "verificationCoverage";
/**
 * Coverage nested deeper than this counts as different, unless the two values are identical. The
 * limit also bounds the recursion.
 */
const MAX_COVERAGE_DEPTH = 8;
const IDENTIFYING_KEYS = ["command", "path", "filePath", "query", "url"];

/**
 * Gives null once the gate has an end, its start is marked as belonging to a finished turn, or the
 * turn closed later in the message list. With the gate's start at position 4, a closing message at
 * 7 ends the wait, while one at 2 does not.
 */
export function pendingToolApproval(
  gate: ToolCallGroup,
  terminalTurns: TerminalTurns,
): ToolApproval | null {
  const { start } = gate;
  if (!start || gate.end || start.turnTerminal) return null;
  if (turnEndedAfter(terminalTurns, start.turn, gate.startOrder)) return null;
  const { id, description, permission } = start.tool;
  // The order of the spread matters: `id` and `status` come after the stored permission and so
  // override whatever it holds.
  return approvalOf(gate, start.createdAt, {
    ...permission,
    id,
    status: "pending",
    ...(typeof description === "string" ? { description } : {}),
  });
}

/**
 * Tries approval, then expiry, then denial. An answer that fits none of them gives null and leaves
 * the guarded call as it is.
 */
export function resolvedToolApproval(gate: ToolCallGroup): ToolApproval | null {
  const { end } = gate;
  const answer = end?.tool.permission;
  if (!end || !answer) return null;
  const permission =
    answer.status === "approved"
      ? { ...answer, id: end.tool.id, scope: scopeOf(answer, gate.start?.agent) }
      : (expiredPermission(end) ?? denialOf(answer));
  // Uses the time of the answer, where a pending gate uses the time of its start. The choice of
  // the guarded call prefers calls up to this time.
  return permission && approvalOf(gate, end.createdAt, permission);
}

/** An aborted request stopped the whole turn, which its calls show by themselves. */
function denialOf(answer: ToolPermission): ToolPermission | null {
  return answer.status === "denied" && answer.decision !== "abort" ? answer : null;
}

/** Replaces the guarded calls in `output`. An approval whose call is not there is dropped. */
export function attachToolApprovals(
  output: StoreMessage[],
  approvals: readonly ToolApproval[],
): void {
  if (approvals.length === 0) return;
  const calls = indexCalls(output);
  for (const approval of approvals) {
    const { guardedTool, turn, input } = approval;
    // Without a turn the key leads to the tool's calls from the whole output.
    const ofTool = calls.get(indexKey(guardedTool, turn)) ?? [];
    // A waiting gate whose input names nothing cannot be matched by its input, so it may go only
    // to a running call that shows no pending request yet. The filter reads `output` and not the
    // candidate, because an earlier pass of this loop may have put a request there. Two such gates
    // over two running calls thus land on different calls.
    const namesNoCall = approval.permission.status === "pending" && !namesInput(input);
    const chosen = chooseGuardedCall(
      namesNoCall ? ofTool.filter(({ index }) => isUnasked(output[index])) : ofTool,
      approval,
    );
    if (!chosen) continue;
    // The user would otherwise see a request without content, so the inputs of the running calls
    // stand in for it.
    const asked = namesNoCall ? inputUnderWay(output, approval) : input;
    const permission = { ...approval.permission, tool: guardedTool, arguments: asked };
    // Writes a copy, so whoever holds the earlier message or its tool object sees no change.
    output[chosen.index] = { ...chosen.message, tool: { ...chosen.message.tool, permission } };
  }
}

/** A call shows one request, and each request must be seen. */
function isUnasked(call: StoreMessage | undefined): boolean {
  return call?.tool?.state === "running" && call.tool.permission?.status !== "pending";
}

/**
 * What a waiting gate without an input asks for. It can guard any call of its tool under way, so with
 * several of them the user has to see them all.
 */
export function inputUnderWay(
  calls: readonly StoreMessage[],
  { guardedTool, turn, agent }: Pick<ToolApproval, "guardedTool" | "turn" | "agent">,
): unknown {
  const inputs = calls.flatMap((call) =>
    call.tool?.name === guardedTool &&
    call.tool.state === "running" &&
    (!turn || call.turn === turn) &&
    (!agent || call.agent === agent)
      ? [call.tool.input]
      : [],
  );
  // One running call gives its input as it is, several give an array of inputs, and none gives
  // undefined.
  return inputs.length > 1 ? inputs : inputs[0];
}

function approvalOf(
  gate: ToolCallGroup,
  createdAt: number,
  permission: ToolPermission,
): ToolApproval {
  // An answered gate may lack its start. Turn, agent and input are then null, and the search falls
  // back on the tool name and the time.
  const { start } = gate;
  return {
    turn: nonEmptyString(start?.turn),
    agent: start?.agent || null,
    guardedTool: guardedToolName(gate),
    input: start?.tool.input ?? start?.tool.arguments ?? null,
    createdAt,
    permission,
  };
}

/**
 * Only a session-wide decision reaches beyond the single call, and for a subagent it reaches no
 * further than its run.
 */
function scopeOf(answer: ToolPermission, agent?: string | null): ToolPermission["scope"] {
  if (answer.decision !== "approved_for_session") return "once";
  return isSubagent(agent) ? "run" : "session";
}

/** Lists each call under its tool, and under its tool and turn, so an approval scans only its turn. */
function indexCalls(output: readonly StoreMessage[]): Map<string, Candidate[]> {
  const calls = new Map<string, Candidate[]>();
  output.forEach((message, index) => {
    if (!isToolMessage(message)) return;
    // A call with a turn is filed twice, so approvals with and without a turn both find it by one
    // lookup.
    for (const turn of message.turn ? [null, message.turn] : [null]) {
      const key = indexKey(message.tool.name, turn);
      const candidates = calls.get(key) ?? [];
      candidates.push({ index, message });
      calls.set(key, candidates);
    }
  });
  return calls;
}

function indexKey(toolName: string, turn: string | null): string {
  // The length keeps name and turn apart. Tool "a" in turn "b1" gives "1:ab1" and tool "ab" in
  // turn "1" gives "2:ab1"; without the length both would be "ab1".
  return `${toolName.length}:${toolName}${turn ?? ""}`;
}

/**
 * Narrows the calls by agent, then by input, then by time. Gives undefined only if no candidate is
 * left.
 */
function chooseGuardedCall(
  calls: readonly Candidate[],
  approval: ToolApproval,
): Candidate | undefined {
  const ofAgent = calls.filter(
    ({ message }) => !approval.agent || message.agent === approval.agent,
  );
  const exact = ofAgent.filter(({ message }) =>
    toolInputsMatch(approval.input, message.tool.input),
  );
  // Inputs with verification coverage pair only exactly, never by fallback.
  const fallback = (): Candidate[] =>
    hasCoverage(approval.input)
      ? []
      : ofAgent.filter(({ message }) => !hasCoverage(message.tool.input));
  // The inputs of other tools can differ in fields that the match does not look at.
  const asked = stringifyJson(approval.input);
  const equal = exact.filter(({ message }) => stringifyJson(message.tool.input) === asked);
  // The closest non-empty tier wins. For a request {command: "ls"}, the calls {command: "ls"} and
  // {command: "ls", timeout: 5} both match, but only the first is equal and so is chosen, even if
  // the other is newer.
  const candidates = [equal, exact].find((calls) => calls.length > 0) ?? fallback();
  // If all candidates began after the approval, the first in output order is taken.
  return newestUpTo(candidates, approval.createdAt) ?? candidates[0];
}

/**
 * On equal times the earlier candidate stays, as the comparison is strict.
 */
function newestUpTo(candidates: readonly Candidate[], time: number): Candidate | undefined {
  let newest: Candidate | undefined;
  for (const candidate of candidates) {
    const { createdAt } = candidate.message;
    if (createdAt <= time && (!newest || createdAt > newest.message.createdAt)) newest = candidate;
  }
  return newest;
}

function hasCoverage(input: unknown): boolean {
  return isRecord(input) && COVERAGE_KEY in input;
}

/**
 * Without coverage the match is loose: an input that is no record matches anything. With coverage
 * on either side, both must be records with the same command string and the same coverage.
 */
function toolInputsMatch(left: unknown, right: unknown): boolean {
  const covered = hasCoverage(left) || hasCoverage(right);
  if (!isRecord(left) || !isRecord(right)) return !covered;
  if (covered) {
    return (
      typeof left.command === "string" &&
      left.command === right.command &&
      sameCoverageInput(left[COVERAGE_KEY], right[COVERAGE_KEY], 0)
    );
  }
  // A key counts only where both inputs have it, so {command: "ls"} also matches {path: "a"}.
  return IDENTIFYING_KEYS.every(
    (key) => !(key in left && key in right) || left[key] === right[key],
  );
}

function sameCoverageInput(left: unknown, right: unknown, depth: number): boolean {
  if (left === right) return true;
  if (depth > MAX_COVERAGE_DEPTH) return false;
  if (Array.isArray(left) && Array.isArray(right)) {
    return (
      left.length === right.length &&
      left.every((item, index) => sameCoverageInput(item, right[index], depth + 1))
    );
  }
  if (!isRecord(left) || !isRecord(right)) return false;
  // Equal key counts, with each left key also found on the right, mean equal key sets. The order
  // of the keys does not matter.
  const keys = Object.keys(left);
  return (
    keys.length === Object.keys(right).length &&
    keys.every(
      (key) => Object.hasOwn(right, key) && sameCoverageInput(left[key], right[key], depth + 1),
    )
  );
}
