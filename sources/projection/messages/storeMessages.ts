/** Projects a decrypted transcript into what the store keeps of it, in time linear in its new rows. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import type {
  CommandRuntimeState,
  ConversationMessagePosition,
  ProviderStatus,
  StoreMessage,
} from "@zanvo/zoda/records/storeMessage";
import type { LatestUsage, TranscriptUsageState } from "@zanvo/zoda/records/usage";
import { keepSettledTurns, type TurnProcess } from "../settledTurns";
import { mergeCommandRuntime, readCommandRuntimeFromDecryptedMessage } from "./commandRuntime";
import type { DraftMessage } from "./envelopeMessage";
import { type Draft, nonEmptyString, setIfPresent } from "./fieldReaders";
import { type ForkMessageIdMap, makeForkHistoryInert } from "./forkInertHistory";
import { readSessionNotificationFromDecryptedMessage } from "./notificationRecords";
import { mergeProviderStatus, readProviderStatusFromDecryptedMessage } from "./providerStatus";
import { toStoreMessage } from "./rowMessage";
import { ROW_TURNS } from "./rowTurns";
import {
  processZodaUsage,
  readZodaUsageFromDecryptedMessage,
  stampZodaUsageOnAgentMessage,
  type UsageAccumulator,
} from "./runningUsage";
import {
  isTurnClosingNotice,
  presentRows,
  readSessionEnvelope,
  type TranscriptRows,
} from "./sessionEnvelope";
import { TurnLedger } from "./turnLedger";
import { recordTurnValue, stampUserTurnRoutes } from "./turnRoutes";
import { continueTurnUsage, projectSessionTurnUsage } from "./turnUsage";

export interface StoreMessagesProjection {
  readonly messages: readonly StoreMessage[];
  /** One for each row, also for rows that yield no message. */
  readonly conversationMessagePositions: readonly ConversationMessagePosition[];
  /**
   * Absent, and not empty, when the rows hold no usage and no turn. The same goes for the optional
   * fields below it.
   */
  readonly reducerState?: TranscriptUsageState;
  readonly latestUsage: LatestUsage | null;
  readonly commandRuntime?: CommandRuntimeState;
  readonly providerStatus?: ProviderStatus;
  readonly notifications?: readonly SessionNotification[];
}

/** A projection, with what the rows after it continue from. */
interface ProjectedRows {
  readonly projection: StoreMessagesProjection;
  /**
   * Kept beside the projection because the completion count of an open turn is needed to go on,
   * but is no part of what the store sees.
   */
  readonly usage: Readonly<UsageAccumulator>;
}

/**
 * The completion count starts at 0, which means known. With null, the messages before the first
 * user message could not get a count. Passes share this object, so they must not write to it.
 */
const NO_ROWS: ProjectedRows = {
  projection: { messages: [], conversationMessagePositions: [], latestUsage: null },
  usage: { zodaUsage: null, latestUsage: null, turnCompletionTokens: 0 },
};

export const ROW_PROJECTION: TurnProcess<DecryptedSessionMessage, ProjectedRows, undefined> = {
  rules: ROW_TURNS,
  nothing: NO_ROWS,
  extend(before, rows) {
    // A pass serves for one batch of rows: add them in transcript order, then finish once. It
    // builds new lists and a copy of the usage, which leaves `before` usable for another
    // continuation.
    const pass = new ProjectionPass(rows, before);
    for (const row of rows) pass.add(row);
    return pass.finish();
  },
};

const projectRows = keepSettledTurns(ROW_PROJECTION);

/** Rows at or below the fence were copied by a fork: they are shown, and count for nothing else. */
export function buildStoreMessages(
  rows: TranscriptRows,
  copiedHistoryFence = 0,
  forkMessageIdMap: ForkMessageIdMap | null = null,
): StoreMessagesProjection {
  const present = presentRows(rows);
  if (copiedHistoryFence <= 0) return projectRows(present, undefined).projection;
  // The two parts are projected apart, each from nothing, so no count, route or runtime state
  // crosses the fence. With a fence of 7, row 7 is copied and row 8 is the first of the fork's
  // own.
  const copied = projectRows(
    present.filter(({ seq }) => seq <= copiedHistoryFence),
    undefined,
  );
  const { projection: own } = projectRows(
    present.filter(({ seq }) => seq > copiedHistoryFence),
    undefined,
  );
  // All state comes from the own part. Just the messages and positions of the copied part are put
  // in front, so the transcript still reads in full.
  return {
    ...own,
    messages: continueList(inertMessages(copied, forkMessageIdMap), own.messages),
    conversationMessagePositions: continueList(
      copied.projection.conversationMessagePositions,
      own.conversationMessagePositions,
    ),
  };
}

/**
 * Keyed by the projection object, so an entry can be collected together with it. Each projection
 * keeps the messages for one id map, and another map replaces them.
 */
const inertCopies = new WeakMap<
  ProjectedRows,
  { readonly idMap: ForkMessageIdMap | null; readonly messages: readonly StoreMessage[] }
>();

/** Copied rows never change, so their messages stay the same objects too. */
function inertMessages(
  copied: ProjectedRows,
  idMap: ForkMessageIdMap | null,
): readonly StoreMessage[] {
  const known = inertCopies.get(copied);
  // The map is compared by identity: an equal map built anew misses here and produces new message
  // objects.
  if (known?.idMap === idMap) return known.messages;
  const { messages, reducerState } = copied.projection;
  const turns = reducerState?.zodaTurnUsage?.turns;
  // As a continued list, it need not be compared again for each new row.
  const inert = continueList([], makeForkHistoryInert(messages, turns, idMap ?? {}));
  inertCopies.set(copied, { idMap, messages: inert });
  return inert;
}

/**
 * Reads one batch of rows and continues an earlier projection. Each row first updates the running
 * state or becomes a message that is stamped from that state, so the order of rows decides what a
 * message carries. Whatever needs the whole batch waits for finish().
 */
class ProjectionPass {
  private readonly ledger: TurnLedger;
  private readonly messages: DraftMessage[] = [];
  private readonly positions: ConversationMessagePosition[] = [];
  private readonly notifications: SessionNotification[] = [];
  /**
   * Values by turn, with the turns that reported more than one. Both maps start empty in each
   * pass, so a turn's route is found just from the rows of the same pass.
   */
  private readonly models = { values: new Map<string, string>(), conflicted: new Set<string>() };
  private readonly efforts = { values: new Map<string, string>(), conflicted: new Set<string>() };
  private readonly usage: UsageAccumulator;
  private commandRuntime: CommandRuntimeState | null;
  private providerStatus: ProviderStatus | null;

  constructor(
    private readonly rows: readonly DecryptedSessionMessage[],
    private readonly before: ProjectedRows,
  ) {
    // The ledger gets the whole batch before the first row is added, so it can take account of
    // rows that are still to come.
    this.ledger = new TurnLedger(rows);
    // processZodaUsage assigns to the fields of the accumulator, and without this copy it would
    // change the earlier projection's usage.
    this.usage = { ...before.usage };
    this.commandRuntime = before.projection.commandRuntime ?? null;
    this.providerStatus = before.projection.providerStatus ?? null;
  }

  add(row: DecryptedSessionMessage): void {
    // Recorded before the row is judged, which gives a position also to a row that yields no
    // message or is refused.
    this.positions.push({ id: row.id, seq: row.seq });
    const envelope = readSessionEnvelope(row.content);
    const turn = nonEmptyString(envelope?.turn);
    // User rows and unreadable rows have no envelope and take the default branch, so they can
    // still become messages.
    switch (envelope?.ev.t) {
      case "notification":
        this.addNotification(row);
        break;
      case "usage":
        // One usage row can feed both the totals and the provider status. It yields no message.
        this.addUsage(row);
        this.addProviderStatus(row);
        break;
      case "command-runtime":
        this.addCommandRuntime(row, turn);
        break;
      case "provider-status":
        this.addProviderStatus(row);
        this.addMessage(row);
        break;
      default:
        this.addMessage(row);
    }
    // Comes after the row is handled, so the ledger admits a message before it hears of that row's
    // turn. Rows without a message, such as usage, announce their turn too.
    if (turn !== null) this.ledger.beginTurn(turn);
  }

  finish(): ProjectedRows {
    // A user message stands before the usage rows that reveal its turn's model and effort, so its
    // route can be stamped only after the last row.
    stampUserTurnRoutes(this.messages, this.models.values, this.efforts.values);
    this.ledger.stampWorkflows(this.messages);
    const before = this.before.projection;
    const notifications = continueList(before.notifications ?? [], this.notifications);
    const projection: Draft<StoreMessagesProjection> = {
      messages: continueList(before.messages, this.messages),
      conversationMessagePositions: continueList(
        before.conversationMessagePositions,
        this.positions,
      ),
      latestUsage: this.usage.latestUsage,
    };
    setIfPresent(projection, "reducerState", this.reducerState());
    setIfPresent(projection, "commandRuntime", this.commandRuntime);
    setIfPresent(projection, "providerStatus", this.providerStatus);
    if (notifications.length > 0) projection.notifications = notifications;
    return { projection, usage: this.usage };
  }

  private addNotification(row: DecryptedSessionMessage): void {
    const notification = readSessionNotificationFromDecryptedMessage(row);
    if (notification) this.notifications.push(notification);
  }

  private addUsage(row: DecryptedSessionMessage): void {
    const reading = readZodaUsageFromDecryptedMessage(row);
    if (!reading) return;
    const { usage, timestamp, turn } = reading;
    processZodaUsage(this.usage, usage, timestamp);
    // A call without a turn is already in the totals by now, but there is no user message to give
    // its route to.
    if (!turn) return;
    const { models, efforts } = this;
    if (usage.model) recordTurnValue(models.values, models.conflicted, turn, usage.model);
    if (usage.reasoningEffort) {
      recordTurnValue(efforts.values, efforts.conflicted, turn, usage.reasoningEffort);
    }
  }

  private addProviderStatus(row: DecryptedSessionMessage): void {
    const patch = readProviderStatusFromDecryptedMessage(row);
    if (patch) this.providerStatus = mergeProviderStatus(this.providerStatus, patch);
  }

  private addCommandRuntime(row: DecryptedSessionMessage, turn: string | null): void {
    const patch = readCommandRuntimeFromDecryptedMessage(row);
    if (!patch) return;
    this.commandRuntime = mergeCommandRuntime(this.commandRuntime, patch);
    // A row without a turn still changes the state of the transcript, while the ledger notes
    // changes by turn and is not told.
    if (turn !== null) this.ledger.noteCommandRuntime(turn, patch);
  }

  private addMessage(row: DecryptedSessionMessage): void {
    const message = toStoreMessage(row);
    // The ledger sees the command state merged from the rows so far, so a command that starts
    // later does not touch this message. A refused message leaves the token count as it was.
    if (!message || !this.ledger.admit(message, row.seq, this.commandRuntime)) return;
    if (isTurnClosingNotice(message)) message.closesTurn = true;
    const { kind } = message;
    if (kind === "user-text") {
      // Starts the count of a new turn, and makes it known again if a call of the last turn did
      // not report its tokens.
      this.usage.turnCompletionTokens = 0;
    } else if (kind === "tool-call" || (kind === "agent-text" && !message.isThinking)) {
      // Reached by tool calls and visible answers. Thinking and service notices stay unstamped.
      stampZodaUsageOnAgentMessage(message, this.usage);
    }
    this.messages.push(message);
  }

  private reducerState(): TranscriptUsageState | null {
    const state: Draft<TranscriptUsageState> = {};
    setIfPresent(state, "zodaUsage", this.usage.zodaUsage);
    setIfPresent(state, "latestUsage", this.usage.latestUsage);
    // Only this batch is read for turns, and the result is joined to that of the rows before,
    // which are not read again.
    const turnUsage = continueTurnUsage(
      this.before.projection.reducerState?.zodaTurnUsage,
      projectSessionTurnUsage(this.rows),
    );
    if (turnUsage.observations.length > 0 || turnUsage.turns.size > 0) {
      state.zodaTurnUsage = turnUsage;
    }
    // Null makes the caller omit the field, so a transcript without usage or turns has no
    // reducerState at all.
    return Object.keys(state).length > 0 ? state : null;
  }
}
