/** Reads the calls and the requests out of a message list. All callers share the result. */
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { MESSAGE_TURNS } from "../messages/messageTurns";
import { keepSettledTurns, type TurnProcess } from "../settledTurns";
import { buildInvocations } from "./invocations";
import { turnOfOwnOutput } from "./latestTurn";
import {
  gateRow,
  type PendingPermissionGate,
  pendingGates,
  settledGateIds,
  type TrackedGate,
  toPendingGate,
  trackGates,
} from "./permissionGates";

export class TranscriptReading {
  constructor(
    /** One message for each call. A request that ended with its turn shows as cancelled. */
    readonly invocations: readonly StoreMessage[],
    readonly gates: readonly TrackedGate[],
  ) {}

  /** Requests lapse with time, so this list must not be kept. */
  pendingGates(now = Date.now()): PendingPermissionGate[] {
    return pendingGates(this.gates, now).map(toPendingGate);
  }

  settledGateIds(): Set<string> {
    return new Set(settledGateIds(this.gates));
  }

  /** Rows for the waiting gates without a call in the transcript, which nobody could answer otherwise. */
  unattachedGates(now = Date.now()): StoreMessage[] {
    return pendingGates(this.gates, now)
      .filter(({ first }) => !this.guardedCall(first.tool.id))
      .map((gate) => gateRow(gate, this.invocations));
  }

  /** What a gate asks for, which may be the input of the calls that it can guard. */
  requestedInput(gateId: string): unknown {
    const gate = this.gates.find(({ first }) => first.tool.id === gateId);
    return gate && gateRow(gate, this.invocations).tool?.input;
  }

  /** The call to which a gate is attached. */
  private guardedCall(gateId: string): StoreMessage | undefined {
    return this.invocations.findLast(
      ({ tool }) => tool?.permission?.id === gateId && tool.permission.status === "pending",
    );
  }
}

export const READING: TurnProcess<StoreMessage, TranscriptReading, undefined> = {
  // A settled turn counts as left behind by the session's own agent, and only its output shows that.
  rules: { ...MESSAGE_TURNS, turnOf: turnOfOwnOutput },
  nothing: new TranscriptReading([], []),
  extend(before, messages, _context, isSettled) {
    const gates = trackGates(messages, isSettled);
    const settled = new Set(settledGateIds(gates));
    const invocations = buildInvocations(messages, { runnerGone: isSettled });
    return new TranscriptReading(
      continueList(
        before.invocations,
        invocations.map((call) => withoutSettledRequest(call, settled)),
      ),
      continueList(before.gates, gates),
    );
  },
};

const read = keepSettledTurns(READING);

export function readTranscript(messages: readonly StoreMessage[]): TranscriptReading {
  return read(messages, undefined);
}

/** A plan review keeps its pending permission after its turn failed or was stopped. */
function withoutSettledRequest(message: StoreMessage, settled: ReadonlySet<string>): StoreMessage {
  const { tool } = message;
  const { permission } = tool ?? {};
  if (!tool || !permission || !settled.has(permission.id)) return message;
  // The store calls a dismissed review completed, so that it does not wait again. Nobody approved it.
  if (permission.status === "canceled") return { ...message, tool: { ...tool, state: "stopped" } };
  if (permission.status !== "pending") return message;
  const cancelled = { ...permission, status: "cancelled" };
  return { ...message, tool: { ...tool, state: "stopped", permission: cancelled } };
}
