import { File, Paths } from "expo-file-system";
import type { DocumentFile } from "./index.web";

export type { DocumentFile };

/** The type checker sees the library's web typings, which lack these members. */
interface NativeFile {
  readonly exists: boolean;
  bytes(): Promise<Uint8Array>;
  create(): void;
  write(content: Uint8Array): void;
  delete(): void;
}

export function openDocument(name: string): DocumentFile | null {
  const file = new File(Paths.document, name) as unknown as NativeFile;
  return {
    exists: () => file.exists,
    read: () => file.bytes(),
    replace(content) {
      if (!file.exists) file.create();
      file.write(content);
    },
    remove: () => file.delete(),
  };
}
