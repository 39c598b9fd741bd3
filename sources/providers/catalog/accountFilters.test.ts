/*
 * Checks that both filters drop an account of an unlisted provider, and that a connection kind
 * bars an account from the LLM list but not from storage.
 */
import { expect, test } from "vitest";
import { filterLlmAccounts, filterStorageAccounts } from "./accountFilters";

test("an account with a connection kind can be for storage, but is never for an LLM", () => {
  const plain = { provider: "listed" };
  const connection = { provider: "listed", connectionKind: "backup" };
  const accounts = [plain, connection, { provider: "other" }];
  expect(filterLlmAccounts(accounts, [{ id: "listed" }])).toEqual([plain]);
  expect(filterStorageAccounts(accounts, [{ id: "listed" }])).toEqual([plain, connection]);
});
