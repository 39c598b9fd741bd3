/*
 * Checks how a launch witness is compared with the expected launch and how long one is awaited. A
 * recording host answers the requests, so the tests can also count how often the witnesses were
 * read.
 */
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { afterEach, expect, test, vi } from "vitest";
import { respondWith, setRecordingHost } from "../testing/launchHost";
import { verifyZodaSessionLaunchWitness } from "./launchWitnesses";

const witness = { eventId: "e", createdAt: "now", sessionId: "s1" };

afterEach(() => void vi.useRealTimers());

// The Windows paths agree because both become c:/users/ada; POSIX paths keep their case. A field
// that the witness lacks is a mismatch, and a record with an empty event id counts as no witness.
test.each([
  [{ cwd: "c:/users/ada" }, { cwd: "C:\\Users\\Ada\\" }, { status: "verified" }],
  [{ cwd: "/home/ada" }, { cwd: "/home/Ada" }, { status: "mismatch" }],
  [
    {},
    { machineId: "m1", cwd: "/" },
    { reason: "Launch witness mismatch: machine (missing) != m1, cwd (missing) != /." },
  ],
  [{ sessionId: "other" }, {}, { status: "missing" }],
  [{ eventId: "" }, {}, { status: "missing" }],
])("the witness %j against %j", async (seen, expected, result) => {
  setRecordingHost(respondWith(200, { items: [{ ...witness, ...seen }] }));
  // A timeout of zero returns "missing" right after the first read instead of waiting for a
  // notice.
  const verification = verifyZodaSessionLaunchWitness({
    sessionId: "s1",
    timeoutMs: 0,
    ...expected,
  });
  expect(await verification).toMatchObject(result);
});

test("a server without witnesses is no failure, but any other refusal is", async () => {
  const verify = () => verifyZodaSessionLaunchWitness({ sessionId: "s1" });
  setRecordingHost(() => new Response("No such route", { status: 404 }));
  expect(await verify()).toEqual({ status: "unavailable", reason: "No such route" });
  setRecordingHost(respondWith(500, { error: "broken" }));
  await expect(verify()).rejects.toMatchObject({ message: "broken", status: 500 });
});

test("reads again on a notice for its own session, until the time is up", async () => {
  vi.useFakeTimers();
  let witnesses: object[] = [];
  const { requests } = setRecordingHost(() => Response.json(witnesses));
  const [arriving, absent] = ["s1", "s2"].map((sessionId) =>
    verifyZodaSessionLaunchWitness({ sessionId }),
  );
  // Two timers show that both first reads found nothing and both waits have subscribed. A notice
  // sent earlier would reach nobody.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(2));

  witnesses = [witness];
  emitControlInvalidation({ topic: "launch-witness", sessionId: "s1" });
  expect(await arriving).toMatchObject({ status: "verified" });
  vi.advanceTimersByTime(5000);
  expect(await absent).toMatchObject({ status: "missing" });
  emitControlInvalidation({ topic: "launch-witness" });
  // Two first reads and one more for s1. The wait for s2 ignores the notice for s1, and the last
  // notice comes after both waits have unsubscribed.
  expect(requests).toHaveLength(3);
});
