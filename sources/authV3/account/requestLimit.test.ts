import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { limitRequests } from "./requestLimit";

const SERVER = "https://host.example";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An HTTP client whose server never finishes its response. `toError` makes the error of an abort. */
function silent(phase: "fetch" | "body", toError: (signal: AbortSignal) => unknown): typeof fetch {
  return async (_input, init) => {
    const signal = init?.signal ?? AbortSignal.abort();
    const aborted = new Promise<never>((_resolve, reject) => {
      signal.addEventListener("abort", () => reject(toError(signal)));
    });
    return phase === "fetch" ? aborted : new Response(new ReadableStream({ pull: () => aborted }));
  };
}

const withReason = ({ reason }: AbortSignal): unknown => reason;
const inItsOwnWords = (): Error => new DOMException("Aborted", "AbortError");

test.each([
  ["fetch", withReason],
  ["body", withReason],
  ["fetch", inItsOwnWords],
] as const)("a lost response ends like a lost connection: %s (%#)", async (phase, toError) => {
  const request = limitRequests(silent(phase, toError))(SERVER).then((response) => response.text());
  const failure = request.catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(29_999);
  expect(await Promise.race([failure, "waiting"])).toBe("waiting");
  await vi.advanceTimersByTimeAsync(1);
  expect(await failure).toEqual(new TypeError("Network request failed"));
});

test.each(["the setup", "the request"])("%s can still be cancelled", async (what) => {
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const ofSetup = what === "the setup";
  const send = limitRequests(silent("fetch", withReason), ofSetup ? signal : undefined);
  const request = send(SERVER, ofSetup ? undefined : { signal });
  const reason = new Error("left the page");
  cancellation.abort(reason);
  await expect(request).rejects.toBe(reason);
});
