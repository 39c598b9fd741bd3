/** What the permission footer exchanges with its host. The footer itself sends nothing. */

export const AGENT_PERMISSION_REASON_MAX_LENGTH = 2000;

export interface AgentPermissionRequest {
  readonly id: string;
  /** Answers are offered only while this is "pending". */
  readonly status: string | null;
  readonly expiresAt?: number;
}

export interface AgentPermissionTarget {
  readonly sessionId: string;
  readonly requestId: string;
  readonly toolName?: string;
}

export interface AgentPermissionAnswerFields {
  /** "approved", "approved_for_session", "abort", or a decision that a native runtime listed. */
  readonly decision?: string;
  readonly mode?: "acceptEdits";
  readonly allowedTools?: readonly string[];
  readonly reason?: string;
}

export interface AgentPermissionResponse
  extends AgentPermissionTarget,
    AgentPermissionAnswerFields {}

export type AgentPermissionActionName =
  | "approve"
  | "approveAllEdits"
  | "approveForSession"
  | "deny"
  | "codexApprove"
  | "codexApproveForSession"
  | "codexAbort";

export interface AgentPermissionErrorContext {
  readonly sessionId: string;
  readonly requestId: string;
  readonly scopeKey?: string;
  /** "permission-mode": the answer was confirmed, and the mode update after it failed. */
  readonly stage: "response" | "permission-mode";
  /** The text of the footer's notice. */
  readonly message: string;
}

/** A rejection should carry the HTTP status, where there is one, in a numeric `status` field. */
export interface AgentPermissionActionHandlers {
  approvePermission(response: AgentPermissionResponse): Promise<unknown>;
  denyPermission(response: AgentPermissionResponse): Promise<unknown>;
  updateSessionPermissionMode?(update: {
    readonly sessionId: string;
    readonly mode: "acceptEdits";
  }): Promise<unknown>;
  /** Resolves to "pending" or "not-pending"; any other value counts as unknown. */
  readPermissionStatus?(target: AgentPermissionTarget): Promise<unknown>;
  /** Returning exactly false suppresses the notice and leaves the request open. */
  onError?(
    action: AgentPermissionActionName,
    error: unknown,
    context: AgentPermissionErrorContext,
  ): unknown;
}

/** Keeps a text that the user has begun to write while its field is off the page. */
export interface AgentUnsentText {
  read(): string | null;
  write(text: string | null): void;
}

export interface AgentPermissionLabels {
  readonly yes: string;
  readonly claudeYesAllowAllEdits: string;
  readonly claudeYesForTool: string;
  readonly claudeNoTellClaude: string;
  readonly codexYesForSession: string;
  readonly codexStopAndExplain: string;
  readonly denyWithReason?: string;
  readonly denyReasonSend?: string;
  readonly denyReasonCancel?: string;
  readonly denyReasonPlaceholder?: string;
}

export type AgentPermissionTone = "allow" | "allowAll" | "forSession" | "deny" | "neutral";

export type AgentPermissionColors = Partial<
  Readonly<
    Record<
      | AgentPermissionTone
      | "selectedText"
      | "defaultText"
      | "approvalBackground"
      | "approvalBackgroundHover",
      string
    >
  >
>;
