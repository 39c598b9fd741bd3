/*
 * Drives the retry loop with mock attempts and checks its count, its waits and its outcome. Most
 * waits are replaced by an instant sleep, so no real time passes. The cancellation test keeps the
 * default wait, to show that an abort ends it.
 */
import { expect, test, vi } from "vitest";
import { withHandshakeRetry } from "./handshakeRetry";

/**
 * The texts are written out instead of imported, so changing them in the module makes these tests
 * fail.
 */
const timedOut = new Error("Timed out waiting for the daemon protected-channel handshake.");
const offline = new Error("The paired machine is offline or could not complete WebRTC rendezvous.");

test("two timeouts are retried, the third is thrown", async () => {
  const attempt = vi.fn().mockRejectedValue(timedOut);
  const sleep = vi.fn(async () => undefined);
  const onRetry = vi.fn();
  await expect(withHandshakeRetry(attempt, { sleep, onRetry })).rejects.toBe(timedOut);
  // Attempts are numbered from 0 and retries from 1. Two delays therefore allow three attempts.
  expect(attempt.mock.calls).toEqual([[0], [1], [2]]);
  expect(sleep.mock.calls).toEqual([
    [500, undefined],
    [1500, undefined],
  ]);
  expect(onRetry.mock.calls).toEqual([
    [1, timedOut],
    [2, timedOut],
  ]);
});

test("a retry may succeed, and any other error stops the retries", async () => {
  const sleep = async (): Promise<void> => undefined;
  const attempt = vi.fn().mockRejectedValueOnce(offline).mockResolvedValueOnce("tunnel");
  expect(await withHandshakeRetry(attempt, { sleep })).toBe("tunnel");
  // The reset also clears the recorded calls, so the count below covers only the unauthorized
  // attempt.
  attempt.mockReset().mockRejectedValue(new Error("4401: unauthorized"));
  await expect(withHandshakeRetry(attempt, { sleep })).rejects.toThrow("4401");
  expect(attempt).toHaveBeenCalledOnce();
});

test("a cancelled start-up is not retried", async () => {
  const controller = new AbortController();
  const { signal } = controller;
  const attempt = vi.fn().mockRejectedValue(timedOut);
  const reason = new Error("Another profile was opened.");
  // The abort comes after the failure but before the wait, so the wait itself must reject with the
  // reason.
  const trying = withHandshakeRetry(attempt, { signal, onRetry: () => controller.abort(reason) });
  await expect(trying).rejects.toBe(reason);
  expect(attempt).toHaveBeenCalledOnce();

  // A reason that is not an Error is replaced by an AbortError with the start-up text.
  await expect(
    withHandshakeRetry(attempt, { signal: AbortSignal.abort("no error") }),
  ).rejects.toMatchObject({ name: "AbortError", message: "WebRTC startup was cancelled." });
  // The count is still one: a signal aborted beforehand prevents even the first attempt.
  expect(attempt).toHaveBeenCalledOnce();
});
