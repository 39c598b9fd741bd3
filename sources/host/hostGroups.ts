/** The operations of a code host's machines, workspaces and sessions groups. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type {
  ConversationForkResult,
  ForkConversationOptions,
} from "@zanvo/zoda/records/conversationFork";
import type {
  GitBranch,
  GitCheckoutResult,
  GitCommit,
  GitLogOptions,
  GitOperationRequest,
  GitOperationResult,
  GitSnapshot,
  GitStatusFiles,
} from "@zanvo/zoda/records/git";
import type { Machine, MachineSummary } from "@zanvo/zoda/records/machine";
import type {
  ContentSearchMatch,
  ContentSearchOptions,
  DirectoryTreeOptions,
  FileSearchResult,
  FileSystemUnwatchResult,
  FileSystemWatch,
  FileSystemWatchOptions,
  FileWriteOptions,
  MachineBrowseResult,
  MachineCommandResult,
  MachineControlContext,
  MachineDirectoryEntry,
  MachineDirectoryTreeNode,
  MachineFileContent,
  MachineFileWriteResult,
  MachinePathResult,
  SessionCommandRequest,
} from "@zanvo/zoda/records/machineFiles";
import type {
  QueuedMessage,
  QueuedMessagesListener,
  QueuedMessageUpdateOptions,
  UserMessageOptions,
} from "@zanvo/zoda/records/outgoingMessage";
import type { SessionSummary } from "@zanvo/zoda/records/session";
import type {
  MachineTerminal,
  TerminalAck,
  TerminalCleanupResult,
  TerminalCloseFilter,
  TerminalStartOptions,
} from "@zanvo/zoda/records/terminal";
import type { WorkspaceInput, WorkspaceSummary } from "@zanvo/zoda/records/workspace";

/** `id` names a machine in the machines group and a session in the sessions group. */
export interface ScopedFileOperations {
  listDirectory(id: string, path: string): Promise<readonly MachineDirectoryEntry[]>;
  getDirectoryTree(
    id: string,
    path: string,
    options?: DirectoryTreeOptions,
  ): Promise<MachineDirectoryTreeNode>;
  writeFile(
    id: string,
    path: string,
    content: string,
    options: FileWriteOptions,
  ): Promise<MachineFileWriteResult>;
  deletePath(id: string, path: string): Promise<MachinePathResult>;
  renamePath(id: string, fromPath: string, toPath: string): Promise<MachinePathResult>;
  copyPath(id: string, fromPath: string, toPath: string): Promise<MachinePathResult>;
  /** The query is a ripgrep pattern. */
  searchContent(
    id: string,
    query: string,
    options?: ContentSearchOptions,
  ): Promise<readonly ContentSearchMatch[]>;
  /** The changes arrive as file-system events of the sync client. */
  watchFileSystem(
    id: string,
    path: string,
    options?: FileSystemWatchOptions,
  ): Promise<FileSystemWatch>;
  unwatchFileSystem(id: string, watchId: string): Promise<FileSystemUnwatchResult>;
}

/** `id` names a machine or a session. Output arrives as terminal events of the sync client. */
export interface TerminalOperations {
  openTerminal(id: string, options?: TerminalStartOptions): Promise<MachineTerminal>;
  writeTerminal(id: string, terminalId: string, data: string): Promise<TerminalAck>;
  resizeTerminal(id: string, terminalId: string, cols: number, rows: number): Promise<TerminalAck>;
  closeTerminal(id: string, terminalId: string, signal?: string): Promise<TerminalAck>;
  closeTerminals(id: string, filter?: TerminalCloseFilter): Promise<TerminalCleanupResult>;
}

/** "~" in a path stands for the project root that the server authorizes on the machine. */
export interface MachineFileOperations extends ScopedFileOperations {
  getControlContext(machineId: string): Promise<MachineControlContext>;
  listBrowseRoots(machineId: string): Promise<readonly MachineDirectoryEntry[]>;
  browseDirectory(machineId: string, path: string): Promise<MachineBrowseResult>;
  /** Resolves with the created path. */
  createDirectory(machineId: string, parentPath: string, name: string): Promise<string>;
  runCommand(
    machineId: string,
    command: string,
    cwd?: string | null,
    timeoutMs?: number | null,
  ): Promise<MachineCommandResult>;
}

export interface MachineListOperations {
  listMachines(): Promise<MachineSummary[]>;
  /** Reads only the machine's stored runtime state. */
  isMachineOnline(machine: Pick<Machine, "runtimeState">): boolean;
  refreshMachines(): Promise<void>;
}

export interface ZanvoZodaHostMachines
  extends MachineListOperations,
    MachineFileOperations,
    TerminalOperations {
  /** Clone only. */
  runGitOperation(machineId: string, request: GitOperationRequest): Promise<GitOperationResult>;
}

export interface ZanvoZodaHostWorkspaces {
  listWorkspaces(): Promise<WorkspaceSummary[]>;
  createWorkspace(input: WorkspaceInput): Promise<WorkspaceSummary>;
  updateWorkspace(id: string, patch: WorkspaceInput): Promise<void>;
  deleteWorkspace(id: string): Promise<void>;
  refreshWorkspaces?(): Promise<void>;
}

export interface SessionListOperations {
  listSessions(): Promise<SessionSummary[]>;
  /** Also starts the realtime updates. */
  refreshSessions(): Promise<void>;
  refreshSession(sessionId: string): Promise<void>;
}

export interface SessionViewOperations {
  /** Loads the transcript in the background and keeps it while any view shows it. */
  onSessionVisible(sessionId: string, viewId?: string): void;
  onSessionHidden(sessionId: string, viewId?: string): void;
}

export interface QueuedMessageOperations {
  listQueuedMessages(
    sessionId: string,
    options?: { readonly fresh?: boolean },
  ): Promise<QueuedMessage[]>;
  isQueuedMessagesReadable(sessionId: string): boolean;
  /** Calls the listener at once with the cached queue. */
  subscribeQueuedMessages(sessionId: string, listener: QueuedMessagesListener): () => void;
  queueMessage(
    sessionId: string,
    text: string,
    options?: UserMessageOptions,
  ): Promise<QueuedMessage>;
  updateQueuedMessage(
    sessionId: string,
    queuedMessageId: string,
    text: string,
    options: QueuedMessageUpdateOptions,
  ): Promise<QueuedMessage>;
  deleteQueuedMessage(sessionId: string, queuedMessageId: string, version: number): Promise<void>;
  sendQueuedMessageNow(sessionId: string, queuedMessageId: string): Promise<void>;
}

export interface SessionMessageOperations extends QueuedMessageOperations {
  forkConversation(
    sessionId: string,
    options: ForkConversationOptions,
  ): Promise<ConversationForkResult>;
  sendMessage(sessionId: string, text: string, options?: UserMessageOptions): Promise<void>;
  hasSessionEncryption(sessionId: string): boolean;
}

export interface UserInputAnswer {
  readonly state?: string;
  readonly choiceId?: string;
  readonly text?: string;
}

/**
 * On the built-in runtime `decision` is "approved" or "approved_for_session" when allowing, and
 * "denied" or "abort" when denying. On a native runtime it is one of the offered response ids.
 */
export type PermissionAnswer = [
  sessionId: string,
  requestId: string,
  mode?: string,
  allowedTools?: readonly string[],
  decision?: string,
];

export interface SessionPermissionOperations {
  setPermissionMode(sessionId: string, mode: string, requestId?: string): Promise<void>;
  allowPermission(...answer: PermissionAnswer): Promise<void>;
  denyPermission(...answer: [...PermissionAnswer, reason?: string]): Promise<void>;
  answerUserInput(sessionId: string, requestId: string, answer: UserInputAnswer): Promise<void>;
}

export interface OperationOutcome {
  readonly success: boolean;
  readonly message?: string;
}

export interface SessionControlOperations {
  abortSession(sessionId: string): Promise<void>;
  killSession(sessionId: string): Promise<OperationOutcome>;
  deleteSession(sessionId: string): Promise<OperationOutcome>;
  archiveSession(sessionId: string, archived?: boolean): Promise<void>;
}

/** Paths go to the session's machine unchanged. */
export interface SessionFileOperations extends ScopedFileOperations {
  readFile(sessionId: string, path: string): Promise<MachineFileContent>;
  createDirectory(sessionId: string, path: string): Promise<MachinePathResult>;
  runCommand(sessionId: string, request: SessionCommandRequest): Promise<MachineCommandResult>;
  /** Searches the names of the files that Git tracks or would track. */
  searchFiles(
    sessionId: string,
    query: string,
    options?: { readonly limit?: number },
  ): Promise<FileSearchResult[]>;
}

export interface SessionGitOperations {
  /** Fetch and push. */
  runGitOperation(sessionId: string, request: GitOperationRequest): Promise<GitOperationResult>;
  getFileDiff(sessionId: string, path: string, cwd?: string | null): Promise<string | null>;
  getGitSnapshot(sessionId: string, options?: { readonly fresh?: boolean }): Promise<GitSnapshot>;
  getGitStatusFiles(sessionId: string): Promise<GitStatusFiles | null>;
  getGitLog(sessionId: string, options?: GitLogOptions): Promise<readonly GitCommit[]>;
  getGitBranches(sessionId: string): Promise<readonly GitBranch[]>;
  checkoutGitBranch(sessionId: string, branch: string): Promise<GitCheckoutResult>;
}

export interface SessionOperations
  extends SessionListOperations,
    SessionViewOperations,
    SessionMessageOperations,
    SessionPermissionOperations,
    SessionControlOperations,
    SessionFileOperations,
    SessionGitOperations,
    TerminalOperations {
  patchSessionMetadata(sessionId: string, patch: UnknownRecord): Promise<void>;
  /** True when a non-empty model list was read. Never rejects. */
  refreshServedModels(sessionId: string): Promise<boolean>;
}
