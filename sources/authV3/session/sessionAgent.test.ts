/*
 * Runs the session agent against a fake transport and an in-memory secure store, so no test needs
 * a server. The transport records each request in `sent` and then replies from `answers` or with a
 * default success. The vault, profile, agent and both records are rebuilt before each test, and
 * the agent starts without an access token, so its first authorized request is preceded by a
 * refresh. Expectations on the order of `sent` therefore usually begin with the refresh path. A
 * few tests call the proof and session functions directly.
 */
import { encodeBase64, encodeBase64Url, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, randomBytes, signingKeyPair } from "@zanvo/zoda/platform/crypto";
import { memorySecureItems } from "@zanvo/zoda/platform/secureStore/index.memory";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { AccountProfileVault } from "../vault/profileVault";
import type { UnlockedAccountProfile } from "../vault/unlockedProfile";
import { createDpopProof } from "./dpop";
import { openEnrolledNativeAuthV3Session, refreshNativeAuthV3Session } from "./nativeSession";
import { NativeAccountSessionAgent, nativeSessionRefreshes } from "./sessionAgent";

/**
 * The `/base` path shows how targets resolve: session endpoints are appended to it, while a
 * request for "/v1/kv" starts at the root of the origin.
 */
const SERVER = "http://127.0.0.1:13040/base";
const REFRESH = "/base/v3/auth/native/refresh";
const ENROLLED = "/base/v3/auth/native/sessions";

/**
 * `token` holds the whole Authorization header, such as "DPoP access-1", or null when the request
 * had none.
 */
interface Sent {
  readonly path: string;
  readonly init: RequestInit;
  readonly token: string | null;
}

let vault: AccountProfileVault;
let profile: UnlockedAccountProfile;
let agent: NativeAccountSessionAgent;
let sent: Sent[];
/** Response overrides by path. Without one, a refresh or any other request succeeds. */
let answers: Record<string, (init: RequestInit) => Response | Promise<Response>>;

/**
 * It reads `sent` and `answers` at call time, so the fresh values assigned before each test take
 * effect. A request is recorded before it is answered, even if its override throws.
 */
const transport: typeof fetch = async (input, init = {}) => {
  const { pathname } = new URL(String(input));
  sent.push({ path: pathname, init, token: new Headers(init.headers).get("Authorization") });
  const answer = answers[pathname];
  if (answer) return answer(init);
  if (pathname !== REFRESH) return Response.json({});
  // The current refresh is already in `sent`, so the first one counts as 1 and yields "access-1"
  // and "refresh-1". The profile starts with "refresh-0", which makes every rotation visible.
  const count = sent.filter(({ path }) => path === REFRESH).length;
  return Response.json({ accessToken: `access-${count}`, refreshToken: `refresh-${count}` });
};

beforeAll(cryptoReady);

// The store is cleared first because it is shared by the whole module and would otherwise still
// hold the previous test's profile.
beforeEach(async () => {
  memorySecureItems.clear();
  vault = new AccountProfileVault();
  profile = await vault.createProfile({
    serverId: "server",
    serverUrl: SERVER,
    accountId: "ada",
    accountName: "Ada",
    protection: "device",
    secrets: {
      signingSeed: encodeBase64Url(randomBytes(32)),
      dpopSigningSeed: encodeBase64(randomBytes(32)),
      keyExchangePrivateKey: "exchange",
      refreshToken: "refresh-0",
      accountContentKey: "content",
      cacheEncryptionKey: "cache",
      transportTickets: {},
    },
  });
  sent = [];
  answers = {};
  agent = new NativeAccountSessionAgent(profile, vault);
  agent.useTransport(transport);
});

const paths = () => sent.map(({ path }) => path);

test("a proof is bound to the request and the token, and is unique", async () => {
  const seed = randomBytes(32);
  const read = async (...request: [string, string, string | null]) => {
    const [header, payload] = (await createDpopProof(...request, seed)).split(".").slice(0, 2);
    return [header, payload].map((part) =>
      JSON.parse(Buffer.from(part ?? "", "base64").toString()),
    );
  };
  // The untidy input checks normalization: the method is trimmed and put in upper case, and the
  // URL loses its default port, query and fragment.
  const [header, first] = await read(" post ", "HTTPS://Host:443/a?b#c", null);
  const x = encodeBase64Url(signingKeyPair(seed).publicKey);
  expect(header).toEqual({ typ: "dpop+jwt", alg: "EdDSA", jwk: { kty: "OKP", crv: "Ed25519", x } });
  expect(first).toMatchObject({ htm: "POST", htu: "https://host/a" });
  expect(first).not.toHaveProperty("ath");
  const [, second] = await read("GET", "https://host/a", "token");
  // `ath` is the SHA-256 hash of the access token, and 32 bytes take 43 characters in unpadded
  // base64url.
  expect(second.ath).toHaveLength(43);
  expect(second.jti).not.toBe(first.jti);
  await expect(createDpopProof("GET", "https://host", null, randomBytes(31))).rejects.toThrow(
    "DPoP signing seed must contain 32 bytes.",
  );
});

test("two agents of one profile share one session refresh", async () => {
  const other = new NativeAccountSessionAgent(profile, vault);
  other.useTransport(transport);
  // Two levels of sharing are at work. The two calls on `agent` join its own refresh in flight,
  // and `other` joins through the process-wide map.
  await Promise.all([agent, other, agent].map((each) => each.authorizedFetch("/v1/kv")));
  expect(paths()).toEqual([REFRESH, "/v1/kv", "/v1/kv", "/v1/kv"]);
  expect(new Set(sent.slice(1).map(({ token }) => token))).toEqual(new Set(["DPoP access-1"]));
  // The key is the server id and the profile id joined by a line break. A finished refresh must
  // leave the map, or later ones would get its old result.
  expect(nativeSessionRefreshes().pending("server\nserver--ada")).toBeUndefined();
});

test("two accounts on one server never share a session refresh", async () => {
  const otherVault = new AccountProfileVault();
  const eve = await otherVault.createProfile({
    ...profile.header,
    accountId: "eve",
    secrets: { ...profile.secrets, refreshToken: "eve" },
  });
  const other = new NativeAccountSessionAgent(eve, otherVault);
  other.useTransport(transport);
  // Returns the refresh token as the access token, so the Authorization header reveals whose token
  // was spent.
  answers[REFRESH] = ({ body }) =>
    Response.json({ accessToken: JSON.parse(String(body)).refreshToken, refreshToken: "next" });
  const headers = await Promise.all([agent, other].map((each) => each.authorizationHeaders("/")));
  expect(headers.map((each) => each.get("Authorization"))).toEqual(["DPoP refresh-0", "DPoP eve"]);
});

test("a 401 is retried once with the full body, after the new token is stored", async () => {
  const stored: string[] = [];
  answers["/v1/kv"] = async ({ body }) => {
    const sessionKey = profile.exportSessionKey();
    const secrets = await vault.readSecretsWithSessionKey("server--ada", sessionKey);
    stored.push(secrets.refreshToken);
    // Echoes the body with a 401 on both tries, so the final response shows whether the retry
    // carried the full body again.
    return new Response(await new Response(body).text(), { status: 401 });
  };
  const body = new Response("all of it").body;
  const request = new Request("http://127.0.0.1:13040/v1/kv", { method: "PUT", body: "all of it" });
  // The first attempt passes a stream, which can be read once, and the second a `Request` that
  // owns its body. The agent has to buffer both to send them twice.
  for (const attempt of [
    () => agent.authorizedFetch("/v1/kv", { method: "put", body }),
    () => agent.authorizedFetch(request),
  ]) {
    const response = await attempt();
    expect([response.status, await response.text()]).toEqual([401, "all of it"]);
  }
  // The first attempt refreshes before sending and again after the 401, so its tries see 1 and 2.
  // The second still has an access token, so it starts with 2 and refreshes once, to 3.
  expect(stored).toEqual(["refresh-1", "refresh-2", "refresh-2", "refresh-3"]);
  // The refresh requests count too: three refreshes and four tries make seven different proofs.
  const proofs = sent.map(({ init }) => new Headers(init.headers).get("DPoP"));
  expect(new Set(proofs).size).toBe(proofs.length);
});

test("building a request's headers does not consume its body", async () => {
  const request = new Request("http://127.0.0.1:13040/v1/kv", { method: "PUT", body: "all of it" });
  const headers = await agent.authorizationHeaders(request);
  expect(headers.get("Authorization")).toBe("DPoP access-1");
  expect(await request.text()).toBe("all of it");
});

// The error code must stand as a whole word, in any case. "my_invalid_refresh_token" does not
// match because an underscore is a word character, so there is no word boundary before "invalid".
test.each([
  [401, "invalid_refresh_token", true],
  [400, "REFRESH_TOKEN_REUSE", true],
  [401, "my_invalid_refresh_token", false],
  [500, undefined, false],
])(
  "a refresh refused with %i and %j opens an enrolled session: %j",
  async (status, error, opens) => {
    answers[REFRESH] = () => Response.json({ error }, { status });
    const session = { accountId: "ada", accessToken: "enrolled", refreshToken: "fresh" };
    answers[ENROLLED] = () => Response.json(session);
    const sending = agent.authorizedFetch("/v1/kv");
    if (opens) {
      await sending;
      expect(sent.at(-1)?.token).toBe("DPoP enrolled");
    } else {
      await expect(sending).rejects.toThrow(`Session refresh failed (HTTP ${status}`);
      expect(paths()).toEqual([REFRESH]);
    }
  },
);

test("a session of another account is refused and not stored", async () => {
  answers[REFRESH] = () => Response.json({ error: "invalid_refresh_token" }, { status: 401 });
  const session = { accountId: "eve", accessToken: "access", refreshToken: "eve's" };
  answers[ENROLLED] = () => Response.json(session);
  await expect(agent.authorizedFetch("/v1/kv")).rejects.toThrow("belongs to a different account");
  const secrets = await vault.readSecretsWithSessionKey("server--ada", profile.exportSessionKey());
  // The account is compared before the vault is updated, so the stored token is still the initial
  // one.
  expect(secrets.refreshToken).toBe("refresh-0");
});

test("requests cannot leave the profile's server", async () => {
  await agent.authorizedFetch("/v3/one");
  await agent.authorizedFetch("v3/two?q=1");
  // A leading slash resolves against the origin and drops `/base`, while a path without one
  // resolves below it.
  expect(paths().slice(1)).toEqual(["/v3/one", "/base/v3/two"]);
  // These differ from the profile's server in port, in host and in scheme, and each difference
  // alone is enough for a refusal.
  for (const target of ["http://127.0.0.1:13041/", "//host/x", "https://127.0.0.1:13040/"]) {
    await expect(agent.authorizedFetch(target)).rejects.toThrow(
      "Authenticated native requests cannot leave the selected broker origin.",
    );
  }
  // One refresh and the two allowed requests. The refused targets fail before anything is sent.
  expect(sent).toHaveLength(3);
});

test("an identity-bound request is sent, and its response returned, only for its own account", async () => {
  // Differs from the profile's URL in the case of the scheme and in the trailing slash, both of
  // which normalization removes, so it must still count as the same server.
  const serverUrl = "HTTP://127.0.0.1:13040/base/";
  const identity = { accountId: "ada", serverUrl };
  const authority = { ...identity, profileId: "server--ada" };
  const send = (path: string, change = {}) =>
    agent.authorizedFetchForIdentity({ ...authority, ...change }, identity, path);
  expect((await send("/v1/kv")).status).toBe(200);
  await expect(send("//host/x")).rejects.toThrow("require a relative path");
  const changed = "profile changed before the request";
  await expect(send("/v1/kv", { profileId: "x" })).rejects.toThrow(changed);
  for (const change of [{ accountId: "eve" }, { serverUrl: "https://host" }]) {
    const other = { ...authority, ...change };
    await expect(send("/v1/kv", change)).rejects.toThrow(changed);
    // The request names another account or server, without and with the authority's agreement.
    for (const each of [authority, other]) {
      await expect(agent.authorizedFetchForIdentity(each, other, "/v1/kv")).rejects.toThrow(
        changed,
      );
    }
  }

  // The agent is closed while the request is under way, so the check after sending fails. The
  // caller never gets this response, so the agent has to discard its body.
  const late = Response.json({});
  answers["/v1/late"] = () => {
    agent.dispose();
    return late;
  };
  await expect(send("/v1/late")).rejects.toThrow("The native account session is closed.");
  // The agent does not wait for the discarding to finish before it rejects, hence the polling.
  await vi.waitFor(() => expect(late.bodyUsed).toBe(true));
});

test("a request is not retried when the account changes during the refresh", async () => {
  const identity = { accountId: "ada", serverUrl: SERVER };
  const authority = { ...identity, profileId: "server--ada" };
  answers["/v1/kv"] = () => {
    // Changes the identity object that the agent is still holding. The refresh after the 401 goes
    // through, but the check just before the retry sees "eve" and stops it, so "/v1/kv" appears
    // once in the paths.
    identity.accountId = "eve";
    return new Response(null, { status: 401 });
  };
  await expect(agent.authorizedFetchForIdentity(authority, identity, "/v1/kv")).rejects.toThrow(
    "profile changed before the request",
  );
  expect(paths()).toEqual([REFRESH, "/v1/kv", REFRESH]);
});

test("a profile locked during a refresh gets the new token only in storage", async () => {
  // Exported while the profile is still open, because the test reads the vault after locking it.
  const sessionKey = profile.exportSessionKey();
  answers[REFRESH] = () => {
    // The agent exported its own session key before sending the refresh, so it can still store the
    // rotated token. Without that write the profile would be left with a spent one.
    vault.lock();
    return Response.json({ accessToken: "access", refreshToken: "renewed" });
  };
  await expect(agent.authorizedFetch("/v1/kv")).rejects.toThrow("Account profile is locked.");
  expect(profile.secrets.refreshToken).toBe("");
  const stored = await vault.readSecretsWithSessionKey("server--ada", sessionKey);
  expect(stored.refreshToken).toBe("renewed");
});

test("requests wait for the transport, unless they are cancelled or it fails", async () => {
  let release = (): void => undefined;
  // This hold is replaced at once by another. When it settles it must not release requests that
  // wait for the newer one.
  const replaced = Promise.resolve();
  agent.holdRequestsUntil(replaced);
  agent.holdRequestsUntil(new Promise<void>((resolve) => (release = resolve)));
  await replaced;
  const waiting = agent.authorizedFetch("/v1/kv");
  const cancelled = new AbortController();
  const { signal } = cancelled;
  const request = new Request("http://127.0.0.1:13040/v1/never", { signal });
  // The signal arrives once through the options and once inside a `Request`, and both must end the
  // wait.
  const cancelling = [
    agent.authorizedFetch("/v1/never", { signal }),
    agent.authorizedFetch(request),
  ];
  cancelled.abort("enough");
  await Promise.all(
    cancelling.map((each) => expect(each).rejects.toThrow("The request was cancelled.")),
  );
  // Aborted before the call, so the caller gets its own reason back, unlike the two calls above
  // that were cancelled while waiting.
  await expect(agent.authorizedFetch("/v1/never", { signal })).rejects.toBe("enough");
  expect(sent).toEqual([]);
  release();
  expect((await waiting).status).toBe(200);
  // With the hold gone and an access token present there is nothing left to wait for, so the check
  // right before sending has to catch the abort.
  await expect(agent.authorizedFetch("/v1/never", { signal })).rejects.toBe("enough");
  expect(paths()).toEqual([REFRESH, "/v1/kv"]);

  // A failed hold stays in place and keeps rejecting requests, with or without authorization,
  // until a new hold replaces it.
  agent.holdRequestsUntil(Promise.reject(new Error("No tunnel.")));
  await expect(agent.authorizedFetch("/v1/kv")).rejects.toThrow("No tunnel.");
  await expect(agent.transportFetch("/v1/kv")).rejects.toThrow("No tunnel.");
  agent.holdRequestsUntil(Promise.resolve());
  expect((await agent.authorizedFetch("/v1/kv")).status).toBe(200);
});

test("a disposed agent or a locked profile sends nothing", async () => {
  const other = new NativeAccountSessionAgent(profile, vault);
  other.dispose();
  await expect(other.bootstrap()).rejects.toThrow("The native account session is closed.");
  vault.lock();
  await expect(agent.authorizedFetch("/v1/kv")).rejects.toThrow("Account profile is locked.");
  // Construction checks the profile as well, so an agent cannot be made for a locked one.
  expect(() => new NativeAccountSessionAgent(profile, vault)).toThrow("Account profile is locked.");
  expect(sent).toEqual([]);
});

test("a refused bootstrap reports its status", async () => {
  answers["/v3/bootstrap"] = () => new Response("busy", { status: 503 });
  await expect(agent.bootstrap()).rejects.toThrow("Account bootstrap failed with HTTP 503.");
});

test("a request over the bare transport carries no token and opens no session", async () => {
  await agent.transportFetch("https://other.example/feed");
  // The list has exactly one entry, so no refresh came before it. The other host is accepted
  // because the origin check belongs to authorized requests.
  expect(sent).toMatchObject([{ path: "/feed", token: null }]);
});

test("only a principal with a device id is an enrolled device", async () => {
  answers["/v3/auth/principal"] = () => Response.json({ clientDeviceId: "phone" });
  expect(await agent.getClientDeviceId()).toBe("phone");
  // A blank id counts as no id, even though the status is 200.
  answers["/v3/auth/principal"] = () => Response.json({ clientDeviceId: "  " });
  await expect(agent.getClientDeviceId()).rejects.toThrow(
    "The authenticated profile is not an enrolled client device.",
  );
});

// The first answer lacks the new refresh token. The second is valid JSON but an array, not a
// record.
test.each([
  ["Rotated refresh token is required.", { accessToken: "a" }],
  ["Session refresh response is invalid.", []],
])("an invalid refresh response is rejected with %j", async (message, answer) => {
  const fetchImpl = async () => Response.json(answer);
  const seed = profile.secrets.dpopSigningSeed;
  await expect(refreshNativeAuthV3Session(SERVER, "token", seed, fetchImpl)).rejects.toThrow(
    message,
  );
});

// Both blank seeds and both short seeds report the device seed, which is checked first. The last
// row passes that check with 32 letters, or 32 bytes, and so reaches the check of the DPoP seed.
test.each([
  ["Device signing seed is required.", " ", " "],
  ["Device signing seed must contain 32 bytes.", "short", "short"],
  ["DPoP signing seed must contain 32 bytes.", encodeBase64(encodeUtf8("a".repeat(32))), "short"],
])("opening an enrolled session rejects with %j", async (message, signingSeed, dpopSigningSeed) => {
  await expect(
    openEnrolledNativeAuthV3Session(SERVER, signingSeed, dpopSigningSeed, transport),
  ).rejects.toThrow(message);
  expect(sent).toEqual([]);
});
