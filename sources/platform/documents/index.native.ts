import { File, Paths } from "expo-file-system";
import type { DocumentFile } from "./index.web";

export type { DocumentFile };

/** The type checker sees the library's web typings, which lack these members. */
interface NativeFile {
  readonly exists: boolean;
  bytes(): Promise<Uint8Array>;
  /** Creates the file, or overwrites it in place. */
  write(content: Uint8Array): void;
  /** Deletes the destination before it moves the file. */
  moveSync(destination: NativeFile, options?: { readonly overwrite: boolean }): void;
  delete(): void;
}

/**
 * Android may end the app in the middle of a write. New content therefore goes into a file of its own,
 * which then takes the old one's place.
 */
export function openDocument(name: string): DocumentFile | null {
  const open = (fileName: string) => new File(Paths.document, fileName) as unknown as NativeFile;
  const file = open(name);
  /** Opened anew each time, because a moved file names its new place. */
  const successor = (): NativeFile => open(`${name}.new`);

  /** Also ends a replacement that was cut off after the old file had been deleted. */
  function exists(): boolean {
    if (!file.exists && successor().exists) successor().moveSync(file);
    return file.exists;
  }

  return {
    exists,
    async read() {
      exists();
      return file.bytes();
    },
    replace(content) {
      exists();
      const next = successor();
      next.write(content);
      next.moveSync(file, { overwrite: true });
    },
    remove() {
      const next = successor();
      if (next.exists) next.delete();
      file.delete();
    },
  };
}
