/*
 * Checks that a connection closed from outside is replaced on the next request, with the stored
 * record intact.
 */
import { forceCloseDatabase, IDBFactory } from "fake-indexeddb";
import { expect, test, vi } from "vitest";
import { indexedDatabase } from "./indexedDatabase";

test("a database is opened again after the browser has closed it", async () => {
  vi.stubGlobal("indexedDB", new IDBFactory());
  const opening = vi.spyOn(indexedDB, "open");
  const database = indexedDatabase("notes", 1, ["texts"]);
  await database.request("texts", "readwrite", (store) => store.put("Hello", 1));
  // The first spied call returned the open request, whose result is the connection still cached.
  forceCloseDatabase(opening.mock.results[0]?.value.result);
  expect(await database.request("texts", "readonly", (store) => store.get(1))).toBe("Hello");
});
