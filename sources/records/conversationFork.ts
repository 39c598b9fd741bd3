export interface ForkConversationOptions {
  /** Identifies one fork action; a retry reuses it. */
  readonly operationId: string;
  /** The seq of the last message to copy. */
  readonly messageSeq: number;
}

export interface ConversationForkResult {
  readonly sessionId: string;
  readonly created: boolean;
  readonly sourceSessionId: string;
  readonly sourceMessageId: string;
  readonly sourceSeq: number;
  readonly copiedHistoryFence: number;
  readonly historyCount: number;
}
