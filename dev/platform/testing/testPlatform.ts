/** The code platform for tests in Node: a free port, bearer tokens, no pauses, and faults on demand. */
import { randomBytes } from "node:crypto";
import * as v from "valibot";
import { createCodePlatform } from "../codePlatform";
import { type ControlEvent, type ControlHub, createControlHub } from "../controlHub";
import { enrolMachine } from "../machine/enrolment";
import type { LocalMachine } from "../machine/localMachine";
import { answer, provideWebSocket, serve } from "../serve";
import type { HostedAccount } from "../sessions/hostedAccount";
import { newId } from "../sessions/routes";

/** Decides what a request gets. `proceed` lets the server handle it; skipping it leaves it unhandled. */
export type RequestInterceptor = (
  request: Request,
  proceed: () => Promise<Response>,
) => Promise<Response> | Response;

/** Call `deliver` later to delay the event, twice to repeat it, or never to lose it. */
export type EventInterceptor = (event: ControlEvent, deliver: () => void) => void;

export interface TestAccount extends HostedAccount<LocalMachine> {
  readonly serverUrl: string;
  readonly accessToken: string;
  readonly contentKey: Uint8Array;
  /** The document of GET "/v3/bootstrap". */
  bootstrap(): object;
  fetch(path: string, init?: RequestInit): Promise<Response>;
  /** Starts a session in the account's workspace, with further fields of the start body. */
  startSession(fields?: object): Promise<string>;
  /** Stores rows of any content under the session's key, without running a turn. */
  appendRecords(sessionId: string, records: readonly object[]): Promise<void>;
}

export interface TestPlatform {
  readonly origin: string;
  readonly hub: ControlHub;
  /** Every request so far, also those that an interceptor kept from the server. */
  readonly requests: readonly { method: string; path: string; accountId: string | null }[];
  /** Unless `enrolled` is false, the account's machine has the content key already. */
  createAccount(options?: { readonly enrolled?: boolean }): Promise<TestAccount>;
  /** Each replaces the interceptor in force; called without one, the faults stop. */
  interceptRequests(interceptor?: RequestInterceptor): void;
  interceptEvents(interceptor?: EventInterceptor): void;
  /** As JSON: all that the server stored of every session, and every event that passed through it. */
  everythingStored(): string;
  close(): Promise<void>;
}

export function unavailableResponse(): Response {
  return Response.json({ error: "unavailable" }, { status: 503 });
}

/** Breaks the connection instead of responding. After `proceed()`, the write has happened all the same. */
export function lostResponse(): Response {
  return new Response(new ReadableStream({ start: (body) => body.error(new Error("Lost.")) }));
}

export async function startTestPlatform({ agentPaceMs = 0 } = {}): Promise<TestPlatform> {
  provideWebSocket();
  const accounts = new Map<string, TestAccount>();
  const requests: TestPlatform["requests"][number][] = [];
  const events: ControlEvent[] = [];
  let requestInterceptor: RequestInterceptor | undefined;
  let eventInterceptor: EventInterceptor | undefined;

  const hub = createControlHub();
  const send: ControlHub["send"] = (accountId, event) => {
    events.push(event);
    const deliver = () => hub.send(accountId, event);
    if (eventInterceptor) eventInterceptor(event, deliver);
    else deliver();
  };
  const bearerOf = (request: Request): TestAccount | undefined =>
    accounts.get(/^Bearer (.+)$/.exec(request.headers.get("Authorization") ?? "")?.[1] ?? "");
  const accountOf = (request: Request) => bearerOf(request)?.accountId ?? null;
  const code = createCodePlatform({
    sampleWork: false,
    accountOf,
    agentPaceMs,
    hub: { ...hub, send },
  });

  const server = await serve([
    {
      fetch(request) {
        const { pathname, search } = new URL(request.url);
        const account = bearerOf(request);
        const { method } = request;
        requests.push({ method, path: pathname + search, accountId: account?.accountId ?? null });
        const proceed = async () =>
          account && pathname === "/v3/bootstrap"
            ? Response.json(account.bootstrap())
            : answer(code.services, request);
        return requestInterceptor ? requestInterceptor(request, proceed) : proceed();
      },
    },
    ...code.services,
  ]);

  return {
    origin: server.origin,
    hub,
    requests,
    async createAccount({ enrolled = true } = {}) {
      const accountId = newId("acct");
      const lists = () => code.bootstrap(accountId);
      const account = testAccount(code.account(accountId), server.origin, lists);
      accounts.set(account.accessToken, account);
      if (enrolled) await enrolMachine(account.fetch, account.contentKey);
      return account;
    },
    interceptRequests(interceptor) {
      requestInterceptor = interceptor;
    },
    interceptEvents(interceptor) {
      eventInterceptor = interceptor;
    },
    everythingStored: () =>
      JSON.stringify({ sessions: [...accounts.values()].map(({ sessions }) => sessions), events }),
    async close() {
      await server.close();
      await code.close();
    },
  };
}

function testAccount(
  hosted: HostedAccount<LocalMachine>,
  serverUrl: string,
  bootstrapLists: () => object,
): TestAccount {
  const { accountId, machine, sessions, workspaces } = hosted;
  const accessToken = randomBytes(24).toString("base64url");
  const authorizedFetch = (path: string, init?: RequestInit): Promise<Response> => {
    const headers = new Headers(init?.headers);
    headers.set("Authorization", `Bearer ${accessToken}`);
    return fetch(new URL(path, serverUrl), { ...init, headers });
  };
  return {
    ...hosted,
    serverUrl,
    accessToken,
    contentKey: new Uint8Array(randomBytes(32)),
    bootstrap: () => ({ authSchema: 3, accountId, ...bootstrapLists() }),
    fetch: authorizedFetch,
    async startSession(fields) {
      const response = await authorizedFetch("/v1/agent-sessions", {
        method: "POST",
        body: JSON.stringify({ execution_environment_id: workspaces.environment.id, ...fields }),
      });
      return v.parse(v.object({ session_id: v.string() }), await response.json()).session_id;
    },
    async appendRecords(sessionId, records) {
      const session = sessions.get(sessionId);
      const encryption = await machine.encryptionOf(session);
      const ciphertexts = await Promise.all(records.map((record) => encryption.encryptRaw(record)));
      for (const ciphertext of ciphertexts) session.appendSilently(ciphertext);
      session.announce({ t: "new-message", sid: sessionId });
    },
  };
}
