/** What a machine's file, search and command operations take and return. */

export type MachineEntryKind = "file" | "directory" | "other";

export interface MachineDirectoryEntry {
  readonly name: string;
  readonly path: string;
  readonly kind: MachineEntryKind;
  /** Date text. */
  readonly modifiedAt?: string;
}

export interface MachineDirectoryTreeNode {
  readonly name: string;
  readonly path: string;
  readonly kind: MachineEntryKind;
  readonly children?: readonly MachineDirectoryTreeNode[];
  readonly truncated?: boolean;
}

export interface MachineBrowseResult {
  /** The folder as the machine resolved it. */
  readonly path: string;
  readonly entries: readonly MachineDirectoryEntry[];
}

export type FileEncoding = "base64" | "utf8";

export interface MachineFileContent {
  readonly content: string;
  readonly encoding: FileEncoding;
  readonly isBinary: boolean;
  readonly size: number;
  readonly modifiedAt: number;
  readonly hash: string;
  readonly mimeType: string;
  readonly kind: "text" | "image" | "binary";
}

export interface FileWriteOptions {
  /** How the given content is encoded; base64 by default. */
  readonly encoding?: FileEncoding;
  /** The hash that the file must still have. */
  readonly expectedHash?: string | null;
}

export interface MachineFileWriteResult {
  readonly hash: string;
  readonly modifiedAt: number;
  readonly size?: number;
}

export interface DirectoryTreeOptions {
  readonly maxDepth?: number;
  readonly maxEntries?: number;
}

export interface ContentSearchOptions {
  readonly root?: string | null;
  readonly glob?: string | null;
  readonly limit?: number;
}

export interface ContentSearchMatch {
  readonly path: string;
  /** Line and column count from 1. */
  readonly line: number;
  readonly column?: number;
  readonly preview: string;
}

export interface FileSearchResult {
  readonly fileName: string;
  /** The folder; empty for a file at the top. */
  readonly filePath: string;
  readonly fullPath: string;
  readonly fileType: "file";
}

export interface FileSystemWatchOptions {
  readonly recursive?: boolean;
  readonly maxDepth?: number;
}

export interface FileSystemWatch {
  readonly watchId: string;
  readonly path: string;
}

export interface FileSystemUnwatchResult {
  readonly watchId: string;
  readonly success: true;
}

export interface SessionCommandRequest {
  readonly command: string;
  readonly cwd?: string | null;
  /** Milliseconds. */
  readonly timeout?: number | null;
}

export interface MachineCommandResult {
  readonly exitZoda: number;
  readonly stdout: string;
  readonly stderr: string;
}

export interface MachinePathResult {
  readonly path: string;
  readonly success: true;
}

/** The server's authorization to work inside a machine's project root. */
export interface MachineControlContext {
  readonly root: string;
  /** Attached to every operation that the context authorizes. */
  readonly sessionId?: string;
  readonly projectId?: string;
  readonly [field: string]: unknown;
}
