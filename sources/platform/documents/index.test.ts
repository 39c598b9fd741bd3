/*
 * Runs the phone's document code against a fake file system that can stop after a set number of
 * changes. Each step that alters files spends one change, so a test can cut a replacement off at
 * any point and then look at what is left.
 */
import { expect, test, vi } from "vitest";
import { openDocument } from "./index.native";

const files = new Map<string, Uint8Array>();
/** How many more changes the file system makes before Android ends the app. */
let changesLeft = Number.POSITIVE_INFINITY;

/**
 * The check precedes the change, so an allowance of 0 fails with the files untouched.
 */
function change(make: () => unknown): void {
  if (changesLeft <= 0) throw new Error("The app has ended.");
  changesLeft -= 1;
  make();
}

vi.mock("expo-file-system", () => ({
  Paths: { document: "documents" },
  File: class FakeFile {
    private path: string;
    constructor(...parts: string[]) {
      this.path = parts.join("/");
    }
    get exists(): boolean {
      return files.has(this.path);
    }
    bytes = async () => files.get(this.path);
    write(content: Uint8Array): void {
      // A write spends two changes, so stopping between them leaves a file holding only its first
      // byte.
      change(() => files.set(this.path, content.slice(0, 1)));
      change(() => files.set(this.path, content.slice()));
    }
    moveSync(destination: FakeFile, { overwrite = false } = {}): void {
      if (destination.exists && !overwrite) throw new Error("The destination exists.");
      // Deleting the destination is a change of its own, which exposes the moment when only the
      // successor file exists.
      if (destination.exists) change(() => files.delete(destination.path));
      change(() => {
        files.set(destination.path, files.get(this.path) ?? new Uint8Array());
        files.delete(this.path);
      });
      // The moved object now names the destination, so later calls on it act there.
      this.path = destination.path;
    }
    delete = () => change(() => files.delete(this.path));
  },
}));

test("an app that ends during writes leaves the old content or the new one, whole", async () => {
  const contents = [1, 2, 3].map((value) => new Uint8Array([value, value]));
  const read = async () => ((await openDocument("a")?.read()) ?? []).join();
  // A replacement takes four changes: two to write, one to delete and one to move. Finishing an
  // earlier cut-off move adds a fifth, so counts 0 to 7 cover each cut and a complete run.
  for (let first = 0; first < 8; first += 1) {
    for (let second = 0; second < 8; second += 1) {
      files.clear();
      changesLeft = Number.POSITIVE_INFINITY;
      openDocument("a")?.replace(contents[0] as Uint8Array);
      for (const [index, count] of [first, second].entries()) {
        changesLeft = count;
        try {
          openDocument("a")?.replace(contents[index + 1] as Uint8Array);
        } catch {
          // The app starts again.
        }
      }
      // Reading may itself have to finish a move, so the limit is lifted first.
      changesLeft = Number.POSITIVE_INFINITY;
      expect(openDocument("a")?.exists()).toBe(true);
      expect(["1,1", "2,2", "3,3"]).toContain(await read());
    }
  }
  openDocument("a")?.remove();
  expect([files.size, openDocument("a")?.exists()]).toEqual([0, false]);
});
