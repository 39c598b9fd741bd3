/** One file in the app's documents directory. */
export interface DocumentFile {
  exists(): boolean;
  read(): Promise<Uint8Array>;
  /** Creates the file when it is missing; what was in it is gone. */
  replace(content: Uint8Array): void;
  remove(): void;
}

/** Null in browsers, which have no such directory. */
export function openDocument(_name: string): DocumentFile | null {
  return null;
}
