/*
 * Runs native account creation, recovery, session refresh and session opening against the
 * development account server, called in memory through fetchImpl. That function notes each path in
 * `asked` and merges any fields in `changes` into the server's JSON answer. The server is new for
 * each test, so a recovery test first creates its account there. The crypto module is wrapped to
 * watch keys, and the check after each test fails if any are left behind.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AccountServer, createAccountServer } from "../../../dev/platform/accountServer";
import {
  openEnrolledNativeAuthV3Session,
  refreshNativeAuthV3Session,
} from "../session/nativeSession";
import { takeKeysLeftBehind } from "../testing/testKeyWatch";
import { createNativeAuthV3Account, recoverNativeAuthV3Account } from "./nativeAccount";

// Vitest hoists this call above the imports, so the account code loads the wrapped crypto module.
// The factory imports watchKeys itself because the file's own imports are not ready when it runs.
vi.mock("@zanvo/zoda/platform/crypto", async (importOriginal) => {
  const { watchKeys } = await import("../testing/testKeyWatch");
  return watchKeys(await importOriginal());
});

const CREATION = "/v3/auth/native/accounts";
const COMPLETION = "/v3/auth/native/recovery/complete";

let accountServer: AccountServer;
let asked: string[];
/** Per-path overrides for the fields of the server's responses. */
let changes: Record<string, object>;

const fetchImpl: typeof fetch = async (input, init) => {
  const request = new Request(input, init);
  const { pathname } = new URL(request.url);
  asked.push(pathname);
  const response = (await accountServer.fetch?.(request)) ?? Response.error();
  // The server has already handled the request, so an override changes only what the client reads.
  // The rebuilt answer has status 200, whatever the server returned.
  return changes[pathname]
    ? Response.json({ ...(await response.json()), ...changes[pathname] })
    : response;
};

const options = {
  serverUrl: "http://127.0.0.1:13040",
  accountName: "Ada",
  protection: "device",
  fetchImpl,
} as const;

beforeEach(() => {
  accountServer = createAccountServer();
  asked = [];
  changes = {};
});

afterEach(() => {
  // Every key must be wiped, whether the flow succeeded or failed.
  expect(takeKeysLeftBehind()).toEqual([]);
});

test("two new accounts share no secret", async () => {
  const secrets: unknown[] = [];
  for (const accountName of ["Ada", "Eve"]) {
    const { profile, recoveryKey } = await createNativeAuthV3Account({ ...options, accountName });
    secrets.push(recoveryKey, ...Object.values(profile.secrets));
  }
  // A set drops duplicates, so equal sizes rule out a value shared between the accounts and also
  // one repeated within an account.
  expect(new Set(secrets).size).toBe(secrets.length);
});

test("creation checks the server before the account name, and stops at an invalid name", async () => {
  const creating = createNativeAuthV3Account({ ...options, accountName: "  " });
  await expect(creating).rejects.toThrow("Account name is required.");
  expect(asked).toEqual(["/v3/capabilities"]);
});

// The first two rows break two fields at once and expect the error for the earlier one, which
// fixes the order of the checks: account ID, access token, refresh token.
test.each([
  ["Account ID is required.", { accountId: null, accessToken: "" }],
  ["Access token is required.", { accessToken: " ", refreshToken: "" }],
  ["Refresh token is required.", { refreshToken: ["token"] }],
])("an invalid creation response is rejected with %j", async (message, change) => {
  changes[CREATION] = change;
  await expect(createNativeAuthV3Account(options)).rejects.toThrow(message);
});

test("a bundle sealed for another server identity does not open", async () => {
  changes["/v3/capabilities"] = { serverIdentity: "another" };
  const { recoveryKey } = await createNativeAuthV3Account(options);
  // Creation sealed the bundle under the identity "another". Clearing the override lets recovery
  // see the server's real identity; if it stayed, both identities would agree and nothing would be
  // tested.
  changes = {};
  await expect(recoverNativeAuthV3Account({ ...options, recoveryKey })).rejects.toThrow(
    "This recovery key cannot open the account on this server.",
  );
});

test("a recovery with a mistyped key sends no request", async () => {
  const recovering = recoverNativeAuthV3Account({ ...options, recoveryKey: "0123" });
  await expect(recovering).rejects.toThrow("That is not a recovery key.");
  // The key is checked before discovery, so not even the capabilities are requested.
  expect(asked).toEqual([]);
});

test("a recovery that returns another account is rejected", async () => {
  const { recoveryKey } = await createNativeAuthV3Account(options);
  // Set only after creation, so that the account exists and recovery gets as far as comparing the
  // account ids.
  changes[COMPLETION] = { accountId: "acct_other" };
  await expect(recoverNativeAuthV3Account({ ...options, recoveryKey })).rejects.toThrow(
    "Server returned a different account identity during recovery.",
  );
});

test("the new device refreshes its session and opens another, wiping every key", async () => {
  const { serverUrl, secrets } = (await createNativeAuthV3Account(options)).profile;
  const { signingSeed, dpopSigningSeed, refreshToken } = secrets;
  await refreshNativeAuthV3Session(serverUrl, refreshToken, dpopSigningSeed, fetchImpl);
  await openEnrolledNativeAuthV3Session(serverUrl, signingSeed, dpopSigningSeed, fetchImpl);
  // Creation has already added its own paths, so only the last two are compared. The wiping named
  // in the title is checked by afterEach.
  expect(asked.slice(-2)).toEqual(["/v3/auth/native/refresh", "/v3/auth/native/sessions"]);
});
