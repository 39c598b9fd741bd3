/*
 * Runs account creation and recovery against an in-memory server, with `fetchImpl` sending each
 * request to the handler for its path in `routes`. The handlers check the posted bodies and
 * signatures. The creation handler keeps the posted body in `account`, and the recovery handlers
 * answer from it, so a test has to create an account before it can recover one. Tests bend single
 * answers through `changes` and read the session agent's recorded calls to see what was prepared
 * or aborted.
 */
import { createHash, randomUUID } from "node:crypto";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createProofChecker } from "../../../dev/platform/proofs";
import {
  BROWSER_ACCOUNT_CREATION_TAG,
  BROWSER_ACCOUNT_RECOVERY_TAG,
  RECOVERY_BUNDLE_STATEMENT_TAG,
} from "../crypto/contextTags";
import { takeKeysLeftBehind } from "../testing/testKeyWatch";
import { createTestSessionAgent, type TestSessionAgent } from "../testing/testSessionAgent";
import { readCreatedAccount } from "./browserAccountRequests";
import { createAuthV3Account, recoverAuthV3Account } from "./browserAccounts";

// Vitest hoists this call above the imports, so the factory loads its helper with a dynamic
// import. It wraps the real crypto module, which lets the check after each test find keys that
// were not wiped.
vi.mock("@zanvo/zoda/platform/crypto", async (importOriginal) => {
  const { watchKeys } = await import("../testing/testKeyWatch");
  return watchKeys(await importOriginal());
});

/**
 * Has no trailing slash, because `fetchImpl` cuts this many characters off a URL to get the path.
 * The flows are given the URL with a slash and must drop it.
 */
const SERVER = "https://host.example";
/**
 * The proof fields from `prepareSession`, which must arrive unchanged in the bodies of both the
 * creation and the recovery request.
 */
const SESSION = {
  proofPublicKey: "proof key",
  sessionTimestampMs: 1234,
  sessionSignature: "signed",
};
const INSTALLATION = {
  product: "zanvo-code",
  label: expect.stringMatching(/^Zanvo Zoda Web \(.+\)$/),
};

/** The server's record of the account, and per-path overrides for response fields. */
let account: UnknownRecord;
/**
 * Keyed by path. The fields are laid over the handler's answer, so they win over what the handler
 * returned.
 */
let changes: Record<string, object>;
/**
 * Replaced on every challenge request, so the signatures of the bundle and completion requests
 * must cover the latest pair.
 */
let challenge = { challengeId: "", challenge: "" };
let completion: UnknownRecord;
let agent: TestSessionAgent;

beforeEach(() => {
  account = {};
  changes = {};
  agent = createTestSessionAgent();
});

afterEach(() => {
  // Every key must be wiped, whether the flow succeeded or failed.
  expect(takeKeysLeftBehind()).toEqual([]);
});

const proofs = createProofChecker();

/**
 * The checker returns null for a statement it accepts, so any other result fails the test and
 * shows up in the assertion message.
 */
function expectStatement(signature: unknown, publicKey: unknown, lines: readonly unknown[]): void {
  const statement = { signature, publicKey, lines } as Parameters<typeof proofs.refuseStatement>[0];
  expect(proofs.refuseStatement(statement)).toBeNull();
}

/**
 * Leaves out both expiry times, which the response schema allows. The account ID equals the one in
 * the bundle answer, as recovery rejects a completion that names another account.
 */
const session = { serverIdentity: "server", accountId: "acct_1", principalId: "p", deviceId: "d" };

/**
 * A failed assertion in a handler rejects the fetch, so it surfaces as a failure of the flow under
 * test.
 */
const routes: Record<string, (body: UnknownRecord) => object> = {
  "/v3/capabilities": () => ({ serverIdentity: "server", protocolVersions: [3] }),

  "/v3/auth/accounts": (body) => {
    account = body;
    // The order of these lines is part of what is signed and must match the list in
    // `createAuthV3Account`.
    expectStatement(body.accountSignature, body.signingPublicKey, [
      BROWSER_ACCOUNT_CREATION_TAG,
      "server",
      body.accountName,
      body.accountTimestampMs,
      body.signingPublicKey,
      body.keyExchangePublicKey,
      body.recoveryCredentialId,
      body.recoveryPublicKey,
      body.recoveryVersion,
    ]);
    return session;
  },

  "/v3/auth/recovery/challenges": (body) => {
    // The exact comparison also fails if recovery sends any further field at this step.
    expect(body).toEqual({ accountName: "ada", recoveryPublicKey: account.recoveryPublicKey });
    challenge = { challengeId: randomUUID(), challenge: randomUUID() };
    return challenge;
  },

  "/v3/auth/recovery/bundle": (body) => {
    expectStatement(body.signature, account.recoveryPublicKey, [
      RECOVERY_BUNDLE_STATEMENT_TAG,
      "server",
      challenge.challengeId,
      challenge.challenge,
    ]);
    // Returns the stored creation body, so the sealed bundle, the credential ID and the name "Ada"
    // come back although recovery asked for "ada".
    return { accountId: "acct_1", ...account };
  },

  "/v3/auth/recovery/complete": (body) => {
    completion = body;
    // The last line is worked out from the flag in the body, so a flag that disagrees with the
    // signed wording is refused.
    expectStatement(body.recoverySignature, account.recoveryPublicKey, [
      BROWSER_ACCOUNT_RECOVERY_TAG,
      "server",
      "acct_1",
      account.recoveryCredentialId,
      challenge.challengeId,
      challenge.challenge,
      body.signingPublicKey,
      body.keyExchangePublicKey,
      body.proofPublicKey,
      body.sessionTimestampMs,
      body.revokeExistingSessions ? "revoke-existing-sessions" : "preserve-existing-sessions",
    ]);
    return session;
  },
};

const fetchImpl: typeof fetch = async (input, init) => {
  const path = String(input).slice(SERVER.length);
  if (init?.method === "POST") {
    expect(init).toMatchObject({ credentials: "include", cache: "no-store" });
  }
  // A GET has no body and is parsed as an empty object. A path without a handler gives an empty
  // JSON object with status 200.
  const answer = routes[path]?.(JSON.parse(String(init?.body ?? "{}")));
  return Response.json({ ...answer, ...changes[path] });
};

/**
 * A function, so that each call picks up the current `agent`, which some tests replace midway. The
 * spaces around the name must be trimmed by the flow.
 */
const options = () => ({
  serverUrl: `${SERVER}/`,
  accountName: " Ada ",
  protection: "pin" as const,
  pin: "1234",
  agent,
  fetchImpl,
});

test("an account is recovered with its recovery key, using new device keys", async () => {
  const created = await createAuthV3Account(options());
  expect(account).toMatchObject({
    accountName: "Ada",
    recoveryVersion: 3,
    ...SESSION,
    ...INSTALLATION,
  });
  // 18 random bytes are 144 bits, which make 24 base64url characters of 6 bits without padding.
  expect(account.recoveryCredentialId).toMatch(/^rcv_[\w-]{24}$/);
  const { profile, material, recoveryKey } = created;
  expect(profile).toMatchObject({
    serverIdentity: "server",
    serverUrl: SERVER,
    accountId: "acct_1",
    accountName: "Ada",
    protection: "pin",
    pin: "1234",
    recoveryConfirmationHash: createHash("sha256")
      .update(recoveryKey.replaceAll("-", ""))
      .digest("base64"),
  });
  expect(material).toEqual({
    profileId: "server::acct_1",
    serverUrl: SERVER,
    serverIdentity: "server",
    accountId: "acct_1",
    accountName: "Ada",
    signingSeed: profile.secrets.signingSeed,
    signingPublicKey: account.signingPublicKey,
    accountContentKey: profile.secrets.accountContentKey,
    protection: "pin",
  });
  // The agent is asked before the server has assigned an account ID, so it sees the pending IDs,
  // while the returned material carries the final ones.
  expect(agent.asked).toEqual([
    ["prepareSession", { ...material, profileId: "pending:server", accountId: "pending" }],
  ]);

  // Lower case and spaces instead of dashes must parse to the same seed. The recovered key is then
  // compared with the original formatting.
  const typedKey = recoveryKey.toLowerCase().replaceAll("-", " ");
  const recovered = await recoverAuthV3Account({
    ...options(),
    accountName: "ada",
    recoveryKey: typedKey,
  });
  expect(completion).toMatchObject({ ...SESSION, ...INSTALLATION, revokeExistingSessions: false });
  expect(recovered.recoveryKey).toBe(recoveryKey);
  expect(recovered.profile.accountName).toBe("Ada");
  expect(recovered.profile.recoveryConfirmationHash).toBe(profile.recoveryConfirmationHash);
  const { secrets } = recovered.profile;
  // The content key comes out of the recovery bundle and so stays the same, while the device's own
  // keys are generated anew.
  expect(secrets.accountContentKey).toBe(profile.secrets.accountContentKey);
  for (const name of ["signingSeed", "keyExchangePrivateKey", "cacheEncryptionKey"] as const) {
    expect(Buffer.from(secrets[name], "base64")).toHaveLength(32);
    expect(secrets[name]).not.toBe(profile.secrets[name]);
  }

  await recoverAuthV3Account({
    ...options(),
    accountName: "ada",
    recoveryKey,
    revokeExistingSessions: true,
  });
  expect(completion.revokeExistingSessions).toBe(true);
});

test("two new accounts share no secret", async () => {
  const created = [await createAuthV3Account(options()), await createAuthV3Account(options())];
  const secrets = created.flatMap(({ profile, recoveryKey }) => [
    recoveryKey,
    ...Object.values(profile.secrets),
  ]);
  // Duplicates collapse in the set, so a value shared between the accounts, or used twice within
  // one, makes it smaller than the list.
  expect(new Set(secrets).size).toBe(secrets.length);
});

test("a failed creation aborts the session, if one was prepared", async () => {
  // A blank name and an unsupported protocol both fail before `prepareSession`, so the agent must
  // not have been asked for anything.
  await expect(createAuthV3Account({ ...options(), accountName: " " })).rejects.toThrow(
    "Account name is required.",
  );
  changes["/v3/capabilities"] = { protocolVersions: [2] };
  await expect(createAuthV3Account(options())).rejects.toThrow("does not support Auth V3");
  expect(agent.asked).toEqual([]);

  // The first change breaks the response schema. The second passes it, but differs from the
  // identity found at discovery.
  for (const [change, message] of [
    [{ principalId: null }, "Server returned an invalid Auth V3 account response."],
    [{ serverIdentity: "another" }, "Server identity changed during account creation."],
  ] as const) {
    agent = createTestSessionAgent();
    changes = { "/v3/auth/accounts": change };
    await expect(createAuthV3Account(options())).rejects.toThrow(message);
    expect(agent.asked.map(([operation]) => operation)).toEqual([
      "prepareSession",
      "abortPreparedSession",
    ]);
  }
});

test("a recovery that fails at or after discovery aborts the session", async () => {
  const { recoveryKey } = await createAuthV3Account(options());
  const recover = (key = recoveryKey) =>
    recoverAuthV3Account({ ...options(), accountName: "ada", recoveryKey: key });

  agent = createTestSessionAgent();
  // The key is parsed before the part that aborts on failure, so the agent is not called.
  await expect(recover("no key")).rejects.toThrow("That is not a recovery key.");
  expect(agent.asked).toEqual([]);

  changes["/v3/capabilities"] = { protocolVersions: [2] };
  await expect(recover()).rejects.toThrow("does not support Auth V3");
  // Recovery runs discovery inside the part that aborts on failure, so an abort is expected even
  // though no session was prepared.
  expect(agent.asked).toEqual([["abortPreparedSession"]]);

  for (const change of [{ accountId: "acct_2" }, { serverIdentity: "another" }]) {
    changes = { "/v3/auth/recovery/complete": change };
    await expect(recover()).rejects.toThrow(
      "Server returned a different account identity during recovery.",
    );
  }
});

test("a time that the server omits is NaN", async () => {
  // The numeric string "12" is converted to 12, and the missing absolute expiry becomes NaN.
  const answer = Response.json({ ...session, idleExpiresAtMs: "12" });
  expect(await readCreatedAccount(answer)).toEqual({
    ...session,
    idleExpiresAtMs: 12,
    absoluteExpiresAtMs: Number.NaN,
  });
});

test("the error for a refused request includes the server's message", async () => {
  // Refuses only the POST, so discovery still succeeds and the error comes from the account
  // request.
  const refusing: typeof fetch = async (input, init) =>
    init?.method === "POST"
      ? Response.json({ message: "This name is taken." }, { status: 409 })
      : fetchImpl(input, init);
  // Passing an Error object compares the whole message, where a string would match any part of it.
  await expect(createAuthV3Account({ ...options(), fetchImpl: refusing })).rejects.toThrow(
    new Error("Account creation failed: This name is taken."),
  );
});
