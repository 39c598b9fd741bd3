/** One file in the app's documents directory. */
export interface DocumentFile {
  exists(): boolean;
  read(): Promise<Uint8Array>;
  /** Overwrites the file, creating it if necessary. */
  replace(content: Uint8Array): void;
  remove(): void;
}

/** Null in browsers, which have no such directory. */
export function openDocument(_name: string): DocumentFile | null {
  return null;
}
