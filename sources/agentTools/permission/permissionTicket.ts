/**
 * The state of answering one permission request. It lives outside React, so that a second press before
 * the next render already finds the first one in flight, and a replaced ticket's late results go unseen.
 */
import { createLog } from "@zanvo/zoda/lib/log";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { ACTION_TRAITS, type InFlightKey, type PermissionAnswer } from "./permissionAnswers";
import {
  type AgentPermissionOutcome,
  blocksAnswers,
  noticeText,
  outcomeOfFailedAnswer,
} from "./permissionOutcomes";
import type {
  AgentPermissionActionHandlers,
  AgentPermissionActionName,
  AgentUnsentText,
} from "./permissionTypes";

const log = createLog("permission");

export interface TicketState {
  /** The answer or the status check that is running. */
  readonly inFlight: InFlightKey | "check" | null;
  /** The host confirmed an answer, whatever status it still reports for the request. */
  readonly isConfirmed: boolean;
  readonly notice: AgentPermissionOutcome | null;
  /** Null while the reason field is closed. */
  readonly reasonDraft: string | null;
}

export interface TicketIdentity {
  readonly sessionId: string;
  readonly requestId: string;
  readonly scopeKey?: string;
}

export interface TicketContext {
  readonly handlers: AgentPermissionActionHandlers;
  readonly toolName?: string;
  /** False once the footer has moved on to another request; unmounting does not change it. */
  isLatest(): boolean;
}

export class PermissionTicket {
  readonly state: Store<TicketState>;

  constructor(
    private readonly identity: TicketIdentity,
    private readonly unsentReason?: AgentUnsentText,
  ) {
    this.state = createStore<TicketState>({
      inFlight: null,
      isConfirmed: false,
      notice: null,
      reasonDraft: unsentReason?.read() ?? null,
    });
  }

  readonly setReasonDraft = (reasonDraft: string | null): void => {
    this.change({ reasonDraft });
    this.unsentReason?.write(reasonDraft);
  };

  /** Never rejects, and never sends an answer a second time by itself. */
  async answer({ action, fields }: PermissionAnswer, context: TicketContext): Promise<void> {
    const { inFlight, isConfirmed, notice } = this.state.getSnapshot();
    if (inFlight || isConfirmed || blocksAnswers(notice)) return;
    const { handlers } = context;
    const { key, tone } = ACTION_TRAITS[action];
    const response = { ...fields, ...this.target(context) };
    this.change({ inFlight: key, notice: null });
    try {
      if (tone === "deny") await handlers.denyPermission(response);
      else await handlers.approvePermission(response);
      this.change({ isConfirmed: true });
      this.unsentReason?.write(null);
      if (action === "approveAllEdits" && context.isLatest()) {
        await handlers.updateSessionPermissionMode?.({
          sessionId: response.sessionId,
          mode: "acceptEdits",
        });
      }
    } catch (error) {
      this.reportFailure(action, error, handlers);
    } finally {
      this.change({ inFlight: null });
    }
  }

  async checkStatus(context: TicketContext): Promise<void> {
    const { handlers } = context;
    if (this.state.getSnapshot().inFlight || !handlers.readPermissionStatus) return;
    this.change({ inFlight: "check" });
    try {
      const status = await handlers.readPermissionStatus(this.target(context));
      const kind = status === "pending" || status === "not-pending" ? status : "unknown";
      this.change({ inFlight: null, notice: { kind } });
    } catch {
      this.change({ inFlight: null, notice: { kind: "read-failed" } });
    }
  }

  private reportFailure(
    action: AgentPermissionActionName,
    error: unknown,
    handlers: AgentPermissionActionHandlers,
  ): void {
    const stage = this.state.getSnapshot().isConfirmed ? "permission-mode" : "response";
    const notice: AgentPermissionOutcome =
      stage === "response" ? outcomeOfFailedAnswer(error) : { kind: stage };
    const message = noticeText(notice, handlers.readPermissionStatus !== undefined);
    try {
      if (handlers.onError?.(action, error, { ...this.identity, stage, message }) === false) return;
    } catch (handlerError) {
      log.error("The host's error handler threw.", handlerError);
    }
    this.change({ notice });
  }

  private target({ toolName }: TicketContext) {
    const { sessionId, requestId } = this.identity;
    return { sessionId, requestId, ...(toolName !== undefined && { toolName }) };
  }

  private change(fields: Partial<TicketState>): void {
    this.state.update((state) => ({ ...state, ...fields }));
  }
}
