/** A real host, signed in and holding one project session, over a table of fixed responses. */
import { asRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { onTestFinished, vi } from "vitest";
import { bootstrapStandaloneZanvoZodaHost } from "../hostBootstrap";
import type { ZanvoZodaHostOptions } from "../hostOptions";

export const IDENTITY = { accountId: "acct_1", serverUrl: "https://code.example" };

export const PROJECT_SESSION = {
  id: "s1",
  kind: "zoda",
  workspaceId: "w1",
  projectId: "p1",
  executionEnvironmentId: "e1",
  executionTarget: { kind: "registered-machine", machineId: "m1" },
} as const;

export interface RoutedRequest {
  /** The method, a space and the URL without the server's origin. */
  readonly line: string;
  readonly body: UnknownRecord;
  readonly headers: Headers;
  readonly signal?: AbortSignal | null;
}

/** By request line. A function may return a `Response`; every other value is sent as JSON. */
export type Routes = Record<string, ((request: RoutedRequest) => unknown) | object>;

export function createRoutedHost(routes: Routes = {}, options: ZanvoZodaHostOptions = {}) {
  const requests: RoutedRequest[] = [];
  const showError = vi.fn();

  async function fetchImpl(url: string, init: RequestInit = {}): Promise<Response> {
    const line = `${init.method ?? "GET"} ${url.replace(`${IDENTITY.serverUrl}/`, "/")}`;
    const request = {
      line,
      body: asRecord(parseJson(String(init.body))),
      headers: new Headers(init.headers),
      signal: init.signal,
    };
    requests.push(request);
    const route = routes[line];
    if (!route) return new Response("", { status: 404 });
    const result = typeof route === "function" ? await route(request) : route;
    return result instanceof Response ? result : Response.json(result);
  }

  const { host, dispose } = bootstrapStandaloneZanvoZodaHost({
    serverUrl: IDENTITY.serverUrl,
    serverPersistence: true,
    accessToken: "token",
    fetchImpl,
    ui: { accountSession: IDENTITY, showError },
    ...options,
  });
  onTestFinished(() => {
    host.clearAccountData();
    dispose();
  });
  const state = () => host.store.getSnapshot();
  state().applyWorkspaces([{ id: "w1", cwd: "/work/app", executionEnvironmentId: "e1" }]);
  state().applySessions([PROJECT_SESSION]);

  return {
    host,
    routes,
    requests,
    showError,
    state,
    lines: () => requests.map(({ line }) => line),
    lastBody: () => requests.at(-1)?.body,
  };
}

/** A route that responds only when the test releases it. */
export function heldRoute(response: unknown) {
  const reached = deferred();
  const released = deferred();
  return {
    route: () => {
      reached.resolve();
      return released.promise.then(() => response);
    },
    reached: reached.promise,
    release: () => released.resolve(),
  };
}
