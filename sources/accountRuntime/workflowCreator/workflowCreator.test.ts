import { decodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import * as crypto from "@zanvo/zoda/platform/crypto";
import { afterEach, describe, expect, test, vi } from "vitest";
import { openEmbeddedWorkflowSession } from "./embeddedWorkflowSession";
import { withWorkflowCreatorRequestDeadline } from "./requestDeadline";
import { WorkflowCreatorAuthSession } from "./workflowCreatorAuth";
import { createZodaWorkflowSessions } from "./zodaWorkflowSessions";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const SERVER = "https://server.example";
const applicationId = "app.zanvo-workflow-designer";
type Route = (init: RequestInit) => Response | Promise<Response>;

const activationOf = (activationId: string) => ({
  activationId,
  nonce: "nonce",
  nonceExpiresAt: Date.now() + 600_000,
  expiresAt: Date.now() + 1_200_000,
  accountId: "acct",
  applicationId,
});

/** Routes are keyed by the last segment of the path. */
function setUp(overrides: Record<string, Route> = {}) {
  const routes: Record<string, Route> = {
    activations: () => Response.json(activationOf(`act-${sent("activations").length}`)),
    capabilities: () => Response.json({ serverIdentity: "server" }),
    redeem: () => Response.json({ applicationId, principalId: "p" }),
    sessions: () => Response.json(openedSession),
    refresh: () => Response.json({ accessToken: "second", refreshToken: "r2" }),
    "close-from-code": () => new Response(null, { status: 404 }),
    close: () => new Response(),
    ...overrides,
  };
  const requests: { url: string; init: RequestInit }[] = [];
  const sent = (name: string) => requests.filter(({ url }) => url.endsWith(`/${name}`));
  const send = async (input: RequestInfo | URL, init: RequestInit = {}) => {
    const url = String(input);
    requests.push({ url, init });
    return routes[url.split("/").at(-1) ?? ""]?.(init) ?? new Response(null, { status: 500 });
  };
  const account = {
    accountId: "acct",
    serverUrl: `${SERVER}/`,
    serverIdentity: "server",
    authorizedFetch: send,
    fetchImpl: send,
  };
  const sessions = createZodaWorkflowSessions(account);
  const body = (name: string) => JSON.parse(String(sent(name)[0]?.init.body));
  return { ...sessions, acquire: sessions.service.acquire, account, routes, sent, body };
}

const openedSession = {
  accountId: "acct",
  principalId: "p",
  accessToken: "first",
  refreshToken: "r1",
  scopes: ["workflows:read"],
};
const never = () => new Promise<Response>(() => undefined);

test("users share one session, and the last release closes it", async () => {
  const { acquire, sent } = setUp();
  const [first, second] = await Promise.all([acquire(), acquire()]);
  expect(sent("activations")).toHaveLength(1);
  await first.release();
  await first.release();
  expect(second.session.accountId).toBe("acct");
  await second.release();
  expect(sent("act-1/close-from-code")).toHaveLength(1);
  await expect(second.session.authorizedFetch("/x")).rejects.toThrow("session is closed");
});

test("the redeem and session requests are signed by the activation's key", async () => {
  const { acquire, body, sent } = setUp();
  await acquire();
  const { signingPublicKey, dpopPublicJwk } = body("activations");
  const { timestampMs } = body("redeem");
  const bytes = (text: string) => decodeBase64(text) ?? new Uint8Array();
  const signs = (name: string, text: string) =>
    crypto.verifySignature(bytes(body(name).signature), encodeUtf8(text), bytes(signingPublicKey));
  expect(
    signs("redeem", `zanvo-workflow-creator-activation-proof-v1\nact-1\nnonce\n${timestampMs}`),
  ).toBe(true);
  expect(
    signs(
      "sessions",
      `zanvo-workflow-designer\n${timestampMs}\n${signingPublicKey}\n${dpopPublicJwk.x}`,
    ),
  ).toBe(true);
  expect(sent("redeem")[0]?.init).toMatchObject({ credentials: "omit", redirect: "error" });
});

test.each<[string, object, number, string]>([
  ["activations", { activationId: "act-1" }, 409, "could not be prepared (HTTP 409)."],
  ["activations", { activationId: "act-1", applicationId: "other" }, 200, "(HTTP 200)."],
  ["activations", { ...activationOf("act-1"), accountId: "other" }, 200, "(HTTP 200)."],
  ["redeem", { applicationId: "other", principalId: "p" }, 200, "activation was rejected"],
  ["capabilities", { serverIdentity: "other" }, 200, "backend identity does not match"],
  ["redeem", { message: "Used." }, 403, "activation was rejected: Used."],
  ["sessions", { ...openedSession, scopes: [] }, 200, "could not be opened: HTTP 200"],
  ["sessions", { ...openedSession, accountId: "other" }, 200, "could not be opened"],
])(
  "a bad %s response fails the opening and revokes its activation (%#)",
  async (name, body, status, message) => {
    const { acquire, sent } = setUp({ [name]: () => Response.json(body, { status }) });
    await expect(acquire()).rejects.toThrow(message);
    expect(sent("act-1/close-from-code")).toHaveLength(1);
  },
);

test("requests rejected with one token share one refresh, and none leaves the server", async () => {
  const { acquire, sent } = setUp({
    runs: ({ headers }) =>
      new Response(null, {
        status: new Headers(headers).get("Authorization") === "DPoP second" ? 200 : 401,
      }),
  });
  const { session } = await acquire();
  const responses = await Promise.all([
    session.authorizedFetch("/v1/runs", { headers: { authorization: "mine" } }),
    session.authorizedFetch(new Request(`${SERVER}/v1/runs`, { method: "POST", body: "abc" })),
  ]);
  expect(responses.map(({ status }) => status)).toEqual([200, 200]);
  expect(sent("refresh")).toHaveLength(1);
  const posts = sent("runs").filter(({ init }) => init.method === "POST");
  expect(await Promise.all(posts.map(({ init }) => new Response(init.body).text()))).toEqual([
    "abc",
    "abc",
  ]);
  await expect(session.authorizedFetch("//evil.example/runs")).rejects.toThrow("cannot leave");
  await session.revokeServerActivation();
  expect(sent("act-1/close")).toHaveLength(1);
});

test("when the starter cancels, another waiter gets a session from a new opening", async () => {
  const starter = new AbortController();
  const { acquire, routes, sent } = setUp();
  const { redeem } = routes;
  routes.redeem = () => {
    Object.assign(routes, { redeem });
    starter.abort();
    return never();
  };
  const [cancelled, waiting] = [acquire({ signal: starter.signal }), acquire()];
  await expect(cancelled).rejects.toThrow("Flow session opening was cancelled.");
  expect((await waiting).session.activationId).toBe("act-2");
  expect(sent("act-1/close-from-code")).toHaveLength(1);
});

test("a lock during the opening revokes its activation and refuses all users", async () => {
  const sessions = setUp({
    redeem: () => {
      void sessions.revokeAll();
      return never();
    },
  });
  await expect(sessions.acquire()).rejects.toThrow("The account is locked.");
  await expect(sessions.acquire()).rejects.toThrow("The account is locked.");
  expect(sessions.sent("close-from-code")).toHaveLength(1);
});

test("a lock closes the open session, aborts its requests and starts no new activation", async () => {
  const { acquire, revokeAll, sent } = setUp({ runs: never });
  const { session } = await acquire();
  void session.authorizedFetch("/v1/runs", { credentials: "include" });
  const { init } = await vi.waitUntil(() => sent("runs")[0]);
  expect(init).toMatchObject({ credentials: "omit", redirect: "error" });

  await revokeAll();
  expect(init.signal?.aborted).toBe(true);
  expect(() => session.accountId).toThrow("session is closed");
  await expect(acquire()).rejects.toThrow("The account is locked.");
  expect(sent("activations")).toHaveLength(1);
});

test("an activation id cannot lead to another endpoint", async () => {
  const { acquire, sent } = setUp({ activations: () => Response.json(activationOf("..")) });
  await expect(acquire()).rejects.toThrow("path is invalid");
  expect([...sent("redeem"), ...sent("close-from-code")]).toEqual([]);
});

test("a server URL with credentials is refused before anything is sent", async () => {
  const { account, sent } = setUp();
  const serverUrl = "https://user:secret@server.example";
  await expect(openEmbeddedWorkflowSession({ ...account, serverUrl })).rejects.toThrow(
    "is invalid",
  );
  expect(sent("activations")).toEqual([]);
});

describe("the session's private keys", () => {
  /** Returns a function that counts the generated keys which still hold their bytes. */
  function watchKeys(): () => number {
    const seeds = vi.spyOn(crypto, "randomBytes");
    const pairs = vi.spyOn(crypto, "exchangeKeyPair");
    return () =>
      [
        ...seeds.mock.results.map(({ value }) => value),
        ...pairs.mock.results.map(({ value }) => value.privateKey),
      ].filter((key: Uint8Array) => key.length === 32 && key.some(Boolean)).length;
  }

  test.each(["dispose", "abort"])("are wiped by the redemption and by %s", async (end) => {
    const liveKeys = watchKeys();
    const opening = new AbortController();
    const session = await openEmbeddedWorkflowSession({
      ...setUp().account,
      signal: opening.signal,
    });
    expect(liveKeys()).toBe(2);
    if (end === "dispose") session.dispose();
    else opening.abort();
    expect(liveKeys()).toBe(0);
  });

  test("are wiped when the activation is refused", async () => {
    const liveKeys = watchKeys();
    const { acquire } = setUp({ activations: () => new Response(null, { status: 403 }) });
    await expect(acquire()).rejects.toThrow("HTTP 403");
    expect(liveKeys()).toBe(0);
  });
});

test("a failed revocation fails the release and is retried by the next lock", async () => {
  const { acquire, routes, revokeAll, sent } = setUp({
    "close-from-code": () => new Response(null, { status: 500 }),
  });
  await expect((await acquire()).release()).rejects.toThrow("could not be revoked (HTTP 500).");
  routes["close-from-code"] = () => new Response();
  await revokeAll();
  await revokeAll();
  expect(sent("close-from-code")).toHaveLength(2);
});

test("an expired activation sends nothing and wipes its keys", async () => {
  const key = () => new Uint8Array(32).fill(7);
  const keys = { signingSeed: key(), keyExchangePrivateKey: key(), dpopSigningSeed: key() };
  const expired = { activationId: "a", nonce: "n", nonceExpiresAt: 1, expiresAt: 2 };
  const account = { accountId: "acct", serverUrl: SERVER, serverIdentity: "server" };
  const send = vi.fn(never);
  await expect(
    WorkflowCreatorAuthSession.open({ ...expired, ...account }, keys, send),
  ).rejects.toThrow("challenge expired");
  expect(send).not.toHaveBeenCalled();
  expect(Object.values(keys).flatMap((bytes) => [...bytes])).not.toContain(7);
});

test("the deadline aborts an operation that takes too long", async () => {
  vi.useFakeTimers();
  const operation = vi.fn((_signal: AbortSignal) => never());
  const run = (timeoutMs: number) =>
    withWorkflowCreatorRequestDeadline(operation, { timeoutMs, timeoutMessage: "Late." });
  await expect(run(0)).rejects.toThrow(RangeError);
  await Promise.all([expect(run(50)).rejects.toThrow("Late."), vi.advanceTimersByTimeAsync(50)]);
  expect(operation.mock.lastCall?.[0].aborted).toBe(true);
});
