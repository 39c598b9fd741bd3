import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, expect, test, vi } from "vitest";
import {
  budgetTransport,
  desktopBaseTransport,
  firstRunRestoreTransport,
  type RuntimeOwner,
  runtimeOwnerTransport,
  studioPromoTransport,
  toolsTransport,
} from "./transports";

type Answer = (path: string, init: RequestInit) => Response | Promise<Response>;

const identity = { accountId: "account-1", serverUrl: "https://code.example" };

afterEach(() => {
  vi.unstubAllGlobals();
  clearDefaultZanvoZodaHost();
});

/** Creates an owner that the test can make stale, on a host that responds with `answer`. */
function ownerOf(answer: Answer) {
  const work = new AbortController();
  let current = true;
  const owner: RuntimeOwner = {
    host: setTestHost({ answer }),
    identity,
    executionEnvironmentId: "e1",
    signal: work.signal,
    assertCurrent: () => {
      if (!current) throw new Error("The owner changed.");
    },
  };
  const goStale = (): void => {
    current = false;
  };
  return { owner, goStale, cancel: () => work.abort() };
}

/** Counts the listeners that a signal still has. */
function countListeners(signal: AbortSignal): () => number {
  const added = vi.spyOn(signal, "addEventListener");
  const removed = vi.spyOn(signal, "removeEventListener");
  return () => added.mock.calls.length - removed.mock.calls.length;
}

test("runtimes are read for a current owner only, and never with a body", async () => {
  const answer = vi.fn<Answer>(() => Response.json(["runtime"]));
  const { owner, goStale } = ownerOf(answer);
  const read = runtimeOwnerTransport(owner);
  expect(await read("/v1/agent-runtimes", { method: "POST", body: "secret" })).toEqual(["runtime"]);
  expect(answer.mock.calls[0]?.[1]).toEqual({ method: "POST", signal: owner.signal });

  answer.mockReturnValueOnce(new Response("missing", { status: 404 }));
  await expect(read("/v1/agent-runtimes")).rejects.toThrow(
    "Runtime information is unavailable on this execution host.",
  );
  answer.mockImplementationOnce(() => {
    goStale();
    return new Response("missing", { status: 404 });
  });
  await expect(read("/v1/agent-runtimes")).rejects.toThrow("The owner changed.");

  const { owner: canceled, cancel } = ownerOf(answer);
  answer.mockClear();
  cancel();
  const refused = runtimeOwnerTransport(canceled)("/v1/agent-runtimes");
  await expect(refused).rejects.toMatchObject({
    name: "AbortError",
    message: "Runtime request canceled.",
  });
  expect(answer).not.toHaveBeenCalled();
});

test("a response is dropped when its owner changes while it is being read", async () => {
  for (const transport of [runtimeOwnerTransport, toolsTransport]) {
    const { owner, goStale } = ownerOf(() => {
      const answer = new Response();
      answer.json = async () => {
        goStale();
        return "another account's";
      };
      return answer;
    });
    await expect(transport(owner)("/t")).rejects.toThrow("The owner changed.");
  }
});

test("Studio promos return a response of any status, but never another account's", async () => {
  const answer = vi.fn<Answer>(() => new Response("busy", { status: 500 }));
  setTestHost({ answer });
  const send = studioPromoTransport(identity);
  expect((await send("/v1/promos")).status).toBe(500);
  answer.mockImplementationOnce(() => {
    setTestHost({ accountId: "account-2" });
    return Response.json({});
  });
  await expect(send("/v1/promos")).rejects.toThrow("account or server changed");
  const aborted = AbortSignal.abort("closed");
  await expect(send("/v1/promos", { signal: aborted })).rejects.toBe("closed");
});

test("Tools requests carry one header, and leave no listener behind", async () => {
  const answer = vi.fn<Answer>(() => Response.json({ views: 1 }));
  const { owner } = ownerOf(answer);
  const caller = new AbortController();
  const listeners = [countListeners(owner.signal), countListeners(caller.signal)];
  const send = toolsTransport(owner);
  const headers = { Authorization: "Bearer other" };

  expect(await send("/t", { method: "POST", body: "{}", headers, signal: caller.signal })).toEqual({
    views: 1,
  });
  await send("/t", { headers });
  expect(answer.mock.calls.map(([, init]) => init.headers)).toEqual([
    { "Content-Type": "application/json" },
    {},
  ]);

  answer.mockReturnValueOnce(new Response(null, { status: 204 }));
  expect(await send("/t", { signal: caller.signal })).toBeUndefined();
  answer.mockReturnValueOnce(Response.json({ error: "unknown_view" }, { status: 404 }));
  await expect(send("/t", { signal: caller.signal })).rejects.toMatchObject({
    name: "ToolsRequestError",
    zoda: "unknown_view",
  });
  expect(listeners.map((count) => count())).toEqual([0, 0]);
});

test("a Tools request cancelled by its caller or owner rejects as cancelled, whatever the response", async () => {
  const refused = (): Response => Response.json({ error: "unknown_view" }, { status: 404 });
  const caller = new AbortController();
  const { owner } = ownerOf(() => {
    caller.abort();
    return refused();
  });
  const { signal: _, ...withoutSignal } = owner;
  const sent = toolsTransport(withoutSignal)("/t", { signal: caller.signal });
  await expect(sent).rejects.toThrow("Tools request canceled.");

  const { owner: ending, cancel } = ownerOf(() => {
    cancel();
    return refused();
  });
  await expect(toolsTransport(ending)("/t")).rejects.toThrow("Tools request canceled.");
});

test("a budget for a given identity bypasses the cache", async () => {
  const answer = vi.fn<Answer>(() => Response.json({}));
  setTestHost({ answer });
  await budgetTransport(identity)("/v1/settings/budgets", { method: "PUT", body: "{}" });
  await budgetTransport()("/v1/settings/budgets", { method: "PUT", body: "{}" });
  expect(answer.mock.calls.map(([, init]) => init.cache)).toEqual(["no-store", undefined]);
});

test("a local cell is requested without credentials or redirects", async () => {
  const answer = vi.fn<typeof fetch>(async () => new Response("", { status: 409 }));
  vi.stubGlobal("fetch", answer);
  setTestHost();
  const send = firstRunRestoreTransport("http://127.0.0.1:13040/app/?a=1");
  expect((await send("/v1/backups/restore/first-run", { credentials: "include" })).status).toBe(
    409,
  );
  expect(String(answer.mock.calls[0]?.[0])).toBe(
    "http://127.0.0.1:13040/v1/backups/restore/first-run",
  );
  expect(answer.mock.calls[0]?.[1]).toEqual({
    cache: "no-store",
    credentials: "omit",
    redirect: "error",
  });
  await expect(firstRunRestoreTransport("no url")("/v1")).rejects.toThrow();
  expect(answer).toHaveBeenCalledOnce();
});

test("the desktop core is the signed-in server unless a URL is given", async () => {
  const direct = vi.fn<typeof fetch>(async () => new Response("direct"));
  vi.stubGlobal("fetch", direct);
  setTestHost({ answer: () => new Response("signed in") });
  expect(await (await desktopBaseTransport(null)("/v1/a")).text()).toBe("signed in");
  expect(await (await desktopBaseTransport("http://127.0.0.1:9")("/v1/a")).text()).toBe("direct");
  expect(direct.mock.calls).toEqual([["http://127.0.0.1:9/v1/a", undefined]]);
});
