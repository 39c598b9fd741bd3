/*
 * Keeps documents in a map that outlives each opened handle, so reopening a name finds the same
 * content.
 */
import type { DocumentFile } from "./index.web";

export type { DocumentFile };

/** The fake documents directory, for tests to inspect. */
export const memoryDocuments = new Map<string, Uint8Array>();

export function openDocument(name: string): DocumentFile | null {
  return {
    exists: () => memoryDocuments.has(name),
    async read() {
      const content = memoryDocuments.get(name);
      // An empty document still reads, because an empty array is truthy.
      if (!content) throw new Error("The file does not exist.");
      // Copies in both directions keep later edits to a caller's array out of the store.
      return content.slice();
    },
    replace: (content) => {
      memoryDocuments.set(name, content.slice());
    },
    remove() {
      if (!memoryDocuments.delete(name)) throw new Error("The file does not exist.");
    },
  };
}
