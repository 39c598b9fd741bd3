import { decodeBase64, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { clientTarget } from "../target";

/** One file in the app's documents directory. */
export interface DocumentFile {
  exists(): boolean;
  read(): Promise<Uint8Array>;
  /** Overwrites the file, creating it if necessary. An interruption leaves the old content or the new. */
  replace(content: Uint8Array): void;
  remove(): void;
}

/**
 * Null in browsers, which have no such directory. The browser build running as the phone keeps its files
 * in the page's storage.
 */
export function openDocument(name: string): DocumentFile | null {
  if (clientTarget() !== "phone") return null;
  const key = `zanvo.document.${name}`;
  return {
    exists: () => localStorage.getItem(key) !== null,
    async read() {
      const text = localStorage.getItem(key);
      const content = text === null ? null : decodeBase64(text);
      if (!content) throw new Error("The file cannot be read.");
      return content;
    },
    replace: (content) => localStorage.setItem(key, encodeBase64(content)),
    remove: () => localStorage.removeItem(key),
  };
}
