/** Decides whether a selected history is in a form that a fork can continue. */
import { asRecord, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { equivalentQuestionJournal } from "./questionJournal";
import { isGateTool, QUESTION_TOOL } from "./sessionEnvelope";
import { hasUnicodeContent } from "./unicodeWhitespace";

const UNKNOWN_FORMAT = "This conversation history format cannot be forked yet.";
const UNSUPPORTED_SEQUENCE = "This history contains an unsupported tool sequence.";
const INCOMPLETE_SEQUENCE = "This history contains an incomplete tool sequence.";
const CONFLICTING_RESULTS = "This history contains conflicting tool results.";
const INCOMPLETE_ACTION =
  "The selected history contains an incomplete tool action. Choose a later completed message.";
const UNVERIFIED_FILE = "This generated file could not be verified. Nothing was forked.";
const ENDS_DURING_ACTION =
  "The selected history ends during a tool action. Choose a completed message.";

/**
 * These pass at any point, even while a call is open. A type that is neither listed here nor
 * handled in validateEvent makes the history unforkable, so a new event type has to be added in
 * one of the two.
 */
const PASSIVE_EVENTS: ReadonlySet<unknown> = new Set([
  "service",
  "command-runtime",
  "start",
  "stop",
  "turn-start",
  "turn-end",
  "usage",
  "provider-status",
  "notification",
]);

/** Throws the sentence of the first problem that it meets. */
export function validateForkHistory(
  records: readonly unknown[],
  artifactRefs: ReadonlySet<string> = new Set(),
): void {
  // The whole history is scanned first, because at a call's start the tracker has to know already
  // whether an outcome will follow.
  const calls = new CallTracker(unrecordedOrdinaryForkCalls(records));
  for (const record of records) validateRecord(asRecord(record), calls, artifactRefs);
  if (calls.hasOpenCallOrGate()) throw new Error(ENDS_DURING_ACTION);
}

/** The position of the first record that no fork can copy; -1 if there is none. Trusts all files. */
export function findUnforkable(records: readonly unknown[]): number {
  const calls = new CallTracker(unrecordedOrdinaryForkCalls(records));
  // One tracker follows all records, so their order matters. The search stops at the first error,
  // and the tracker is not used after a throw. A call that is still open at the end is not
  // reported, unlike in validateForkHistory.
  return records.findIndex((record) => {
    const { ref } = asRecord(asRecord(asRecord(record).content).ev);
    try {
      // The record's own reference is the whole set, so a file passes whenever its reference is a
      // string.
      validateRecord(asRecord(record), calls, new Set(typeof ref === "string" ? [ref] : []));
      return false;
    } catch {
      return true;
    }
  });
}

/**
 * User records must be text, where a missing type counts as text, and may not fall within an open
 * call or gate. Session records need an id and must not come from a sub-agent. Any other role is
 * an unknown format.
 */
function validateRecord(
  record: UnknownRecord,
  calls: CallTracker,
  artifactRefs: ReadonlySet<string>,
): void {
  const content = asRecord(record.content);
  if (record.role === "user") {
    const isText = content.type === undefined || content.type === "text";
    if (!isText || typeof content.text !== "string" || calls.hasOpenCallOrGate()) {
      throw new Error(INCOMPLETE_ACTION);
    }
  } else if (record.role === "session" && content.id && !content.subagent) {
    validateEvent(content, calls, artifactRefs);
  } else {
    throw new Error(UNKNOWN_FORMAT);
  }
}

function validateEvent(
  envelope: UnknownRecord,
  calls: CallTracker,
  artifactRefs: ReadonlySet<string>,
): void {
  const event = asRecord(envelope.ev);
  if (event.t === "tool-call-start") {
    calls.start(envelope, event);
  } else if (event.t === "tool-call-end") {
    calls.end(envelope, event);
  } else if (event.t === "file") {
    if (typeof event.ref !== "string" || !artifactRefs.has(event.ref)) {
      throw new Error(UNVERIFIED_FILE);
    }
  } else if (event.t === "text") {
    // Reasoning may appear inside a call, visible text may not. An open gate alone does not block
    // text here; it blocks the next user record or the end of the history.
    if (event.thinking !== true && calls.hasOpenCall()) throw new Error(INCOMPLETE_ACTION);
  } else if (!PASSIVE_EVENTS.has(event.t)) {
    throw new Error(UNKNOWN_FORMAT);
  }
}

/** Ordinary calls whose outcome never arrived. A fork tolerates them and shows them as such. */
function unrecordedOrdinaryForkCalls(records: readonly unknown[]): Set<string> {
  const ordinary: string[] = [];
  const recorded = new Set<unknown>();
  for (const record of records.map(asRecord)) {
    if (record.role !== "session") continue;
    const envelope = asRecord(record.content);
    const { t, call, name, args, result } = asRecord(envelope.ev);
    if (t === "tool-call-end" && result != null) recorded.add(call);
    if (t !== "tool-call-start" || envelope.role !== "agent" || !isRecord(args)) continue;
    // Gates and questions are left out, so one that was never answered stays open and the fork is
    // refused.
    const isOrdinary = hasUnicodeContent(name) && !isGateTool(name) && name !== QUESTION_TOOL;
    if (isOrdinary && hasUnicodeContent(call)) ordinary.push(call);
  }
  // Filtered after the loop, so that a result anywhere in the history counts.
  return new Set(ordinary.filter((call) => !recorded.has(call)));
}

/**
 * Follows calls through start and end. `starts` and `gates` only grow, so late or repeated events
 * can still be recognised, while `openGates` and `openCalls` shrink as ends arrive. `closingEnds`
 * holds the end that settled each call, against which later ones are compared.
 */
class CallTracker {
  private readonly starts = new Map<string, UnknownRecord>();
  private readonly closingEnds = new Map<string, UnknownRecord>();
  private readonly gates = new Set<string>();
  private readonly openGates = new Set<string>();
  private readonly openCalls = new Set<string>();

  constructor(private readonly unrecorded: ReadonlySet<string>) {}

  hasOpenCall(): boolean {
    return this.openCalls.size > 0;
  }

  hasOpenCallOrGate(): boolean {
    return this.hasOpenCall() || this.openGates.size > 0;
  }

  /**
   * A call id may start only once in the whole history. An unrecorded call is remembered as
   * started but never opened, so it blocks nothing after it.
   */
  start(envelope: UnknownRecord, { call, name }: UnknownRecord): void {
    if (typeof call !== "string" || this.starts.has(call)) throw new Error(UNSUPPORTED_SEQUENCE);
    this.starts.set(call, envelope);
    if (isGateTool(name)) {
      this.gates.add(call);
      this.openGates.add(call);
    } else if (!this.unrecorded.has(call)) {
      this.openCalls.add(call);
    }
  }

  end(envelope: UnknownRecord, event: UnknownRecord): void {
    const { call } = event;
    if (typeof call !== "string") throw new Error(INCOMPLETE_SEQUENCE);
    const hasResult = event.result != null;
    // For a gate, the mere presence of permissions or of an error flag is an answer, even when the
    // flag is false.
    const answersGate = this.gates.has(call) && (event.permissions ?? event.isError) != null;
    const earlier = this.closingEnds.get(call);
    if (earlier && (hasResult || answersGate)) {
      // The comparison is by text, so the same fields in another order count as a conflict. The
      // exception is a question that was answered and then resumed after a restart.
      const repeats =
        JSON.stringify(earlier.ev) === JSON.stringify(event) ||
        equivalentQuestionJournal(this.starts.get(call), earlier, envelope);
      if (!repeats) throw new Error(CONFLICTING_RESULTS);
      return;
    }
    // An open gate closes on any end, an ordinary call only on one with a result. For start, null,
    // "ok", "ok", the null returns early, the first "ok" closes the call and the second passes
    // above as a repeat.
    if (!this.openGates.delete(call)) {
      // An end without a result only reports progress.
      if (!hasResult && this.starts.has(call)) return;
      // Reached with an id that never started, there is nothing to delete and the history is
      // refused.
      if (!this.openCalls.delete(call)) throw new Error(INCOMPLETE_SEQUENCE);
    }
    // Keeps the envelope rather than the event, since the question check compares whole envelopes.
    this.closingEnds.set(call, envelope);
  }
}
