/** The machine's file operations. Watchers are notified of the changes that these operations make. */
import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import { cp, lstat, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, extname, join, sep } from "node:path";
import { newId } from "../sessions/routes";
import type { Publish } from "../sessions/storedSession";
import type { ProjectFolder } from "./projectFolder";

export interface DirectoryEntry {
  readonly name: string;
  readonly path: string;
  readonly kind: "file" | "directory" | "other";
  readonly modifiedAt: string;
}

interface TreeNode extends DirectoryEntry {
  readonly children?: readonly TreeNode[];
  readonly truncated?: boolean;
}

const IMAGE_TYPES = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".gif", "image/gif"],
]);

export class Files {
  private readonly watchedPaths = new Map<string, string>();

  constructor(
    private readonly folder: ProjectFolder,
    private readonly publish: Publish,
  ) {}

  async list(path: string): Promise<DirectoryEntry[]> {
    const directory = this.folder.resolve(path);
    const names = (await readdir(directory)).filter((name) => name !== ".git").sort();
    return Promise.all(names.map((name) => describe(join(directory, name))));
  }

  async tree(path: string, maxDepth: number, maxEntries: number): Promise<TreeNode> {
    let room = maxEntries;
    const expand = async (entry: DirectoryEntry, depth: number): Promise<TreeNode> => {
      if (entry.kind !== "directory") return entry;
      const entries = await this.list(entry.path);
      const children: TreeNode[] = [];
      for (const child of entries) {
        if (depth >= maxDepth || room <= 0) break;
        room -= 1;
        children.push(await expand(child, depth + 1));
      }
      return { ...entry, children, truncated: children.length < entries.length };
    };
    return expand(await describe(this.folder.resolve(path)), 0);
  }

  async read(path: string) {
    const file = this.folder.resolve(path);
    const bytes = await readFile(file);
    return {
      content: bytes.toString("base64"),
      encoding: "base64",
      ...contentType(file, bytes),
      ...(await versionOf(file, bytes)),
    };
  }

  /** With an expected hash, it writes only over the content that the caller has read. */
  async write(path: string, bytes: Buffer, expectedHash?: string | null) {
    const file = this.folder.resolve(path);
    if (expectedHash && hashOf(await readFile(file)) !== expectedHash) {
      throw new Error("The file changed since it was read.");
    }
    await writeFile(file, bytes);
    this.changed("changed", file);
    return versionOf(file, bytes);
  }

  async createDirectory(parentPath: string, name: string) {
    const path = this.folder.resolve(join(parentPath, name));
    await mkdir(path);
    return this.changed("created", path);
  }

  async delete(target: string) {
    const path = this.belowRoot(target);
    await rm(path, { recursive: true });
    return this.changed("deleted", path);
  }

  async rename(from: string, to: string) {
    const oldPath = this.belowRoot(from);
    const path = this.belowRoot(to);
    if (await lstat(path).catch(() => null)) throw new Error("The new name is taken.");
    await rename(oldPath, path);
    return this.changed("renamed", path, oldPath);
  }

  async copy(from: string, to: string) {
    const path = this.belowRoot(to);
    await cp(this.belowRoot(from), path, { recursive: true, force: false, errorOnExist: true });
    return this.changed("created", path);
  }

  watch(target: string) {
    const watch = { watchId: newId("watch"), path: this.folder.resolve(target) };
    this.watchedPaths.set(watch.watchId, watch.path);
    return watch;
  }

  unwatch(watchId: string) {
    this.watchedPaths.delete(watchId);
    return { watchId };
  }

  private belowRoot(path: string): string {
    const absolute = this.folder.resolve(path);
    if (absolute === this.folder.root) throw new Error("The project folder itself must stay.");
    return absolute;
  }

  private changed(action: string, path: string, oldPath?: string): { path: string } {
    for (const [watchId, watched] of this.watchedPaths) {
      if (!(path + sep).startsWith(watched + sep)) continue;
      const payload = { type: "fs", action, path, oldPath, watchId, t: Date.now() };
      this.publish({ type: "fs", payload });
    }
    return { path };
  }
}

async function describe(path: string): Promise<DirectoryEntry> {
  const stats = await lstat(path);
  const otherKind = stats.isFile() ? "file" : "other";
  const kind = stats.isDirectory() ? "directory" : otherKind;
  return { name: basename(path), path, kind, modifiedAt: stats.mtime.toISOString() };
}

function contentType(file: string, bytes: Buffer): { kind: string; mimeType: string } {
  const imageType = IMAGE_TYPES.get(extname(file).toLowerCase());
  if (imageType) return { kind: "image", mimeType: imageType };
  return isUtf8(bytes) && !bytes.includes(0)
    ? { kind: "text", mimeType: "text/plain" }
    : { kind: "binary", mimeType: "application/octet-stream" };
}

async function versionOf(file: string, bytes: Buffer) {
  return { hash: hashOf(bytes), size: bytes.length, modifiedAt: (await stat(file)).mtimeMs };
}

function hashOf(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex");
}
