import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { expect, test, vi } from "vitest";
import {
  readToolsRequestError,
  ToolsRequestError,
  toolsCatalogueFailureDetail,
} from "./toolsRequestError";

const current = (): void => undefined;
const read = (response: Response, signal = new AbortController().signal, assert = current) =>
  readToolsRequestError(response, signal, assert);

/** Builds a JSON body of exactly this size with a known error code. */
function bodyOf(bytes: number): string {
  const start = '{"error":"unknown_view","more":"';
  return `${start}${"x".repeat(bytes - start.length - 2)}"}`;
}

function withoutStream(body: string, headers = {}): Response {
  return {
    status: 404,
    body: null,
    headers: new Headers(headers),
    arrayBuffer: async () => encodeUtf8(body).buffer,
  } as unknown as Response;
}

test("the error carries the code from a short response", async () => {
  const cases: [response: Response, code: string | null][] = [
    [Response.json({ error: "unknown_view" }), "unknown_view"],
    [Response.json({ error: "constructor" }), null],
    [Response.json({ error: ["unknown_view"] }), null],
    [Response.json([{ error: "unknown_view" }]), null],
    [new Response("<html>"), null],
    [new Response(null), null],
    [new Response(bodyOf(8192)), "unknown_view"],
    [new Response(bodyOf(8193)), null],
    [withoutStream(bodyOf(8192)), "unknown_view"],
    [withoutStream(bodyOf(8193)), null],
    [withoutStream(bodyOf(8192), { "content-length": "8193" }), null],
  ];
  for (const [response, code] of cases) expect((await read(response)).zoda).toBe(code);
});

test("messages and catalogue details depend on the code", () => {
  const denied = new ToolsRequestError(403, "permission-denied");
  expect(denied).toMatchObject({ name: "ToolsRequestError", status: 403 });
  expect(denied.message).toContain("Review the command’s permissions in Tools");
  expect(toolsCatalogueFailureDetail(denied)).toBeNull();
  expect(new ToolsRequestError(600, "tool_failed")).toMatchObject({
    status: 0,
    message: "The Tools request could not be completed.",
  });
  expect(toolsCatalogueFailureDetail(new ToolsRequestError(502, "host_exited"))).toBe(
    "The Tools host on the receiving machine did not respond.",
  );
  expect(toolsCatalogueFailureDetail(new Error("host_exited"))).toBeNull();
});

test("a body that does not arrive in time is abandoned", async () => {
  vi.useFakeTimers();
  try {
    const cancel = vi.fn();
    const slow = new Response(new ReadableStream({ cancel }), { status: 502 });
    const error = read(slow);
    await vi.advanceTimersByTimeAsync(1000);
    expect(await error).toMatchObject({ status: 502, zoda: null });
    expect(cancel).toHaveBeenCalled();
    expect(vi.getTimerCount()).toBe(0);
  } finally {
    vi.useRealTimers();
  }
});

test("a cancelled request or a stale owner rejects instead of returning the error", async () => {
  const caller = new AbortController();
  const canceled = read(new Response(new ReadableStream()), caller.signal);
  caller.abort();
  await expect(canceled).rejects.toThrow("Tools request canceled.");
  const stale = read(Response.json({}), undefined, () => {
    throw new Error("The owner changed.");
  });
  await expect(stale).rejects.toThrow("The owner changed.");
});
