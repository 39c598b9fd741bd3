/** The scripted agent's long task, as a client steers it. */
import { buildInvocations } from "@zanvo/zoda/projection/turns/invocations";
import { structuredQuestionFromMessage } from "@zanvo/zoda/projection/turns/structuredQuestion";
import { expect, test, vi } from "vitest";
import { eventually, openClient, openPlatform, PATIENCE_MS } from "./testing/testClient";

vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

/**
 * Returns once the agent has asked its first question, so every test begins with a turn that is
 * waiting for an answer. The later stages are left to the test, through approvePlan and isOver.
 */
async function startLongTask() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const id = await account.startSession();
  const client = await openClient(platform, account);
  await client.show(id);
  await client.sessions.sendMessage(id, "A long task");
  const question = await eventually(() => {
    // Rows that hold no structured question become empty lists and vanish in flatMap, which leaves
    // the first question, or undefined while none has arrived.
    const open = client.messages(id).flatMap((row) => structuredQuestionFromMessage(row) ?? [])[0];
    expect(open).toBeDefined();
    return open?.requestId ?? "";
  });
  // calls and waiting rebuild their result from the current messages each time, so they can be
  // polled. An array kept from an earlier call does not change with the turn.
  const calls = () => buildInvocations(client.messages(id)).flatMap(({ tool }) => tool ?? []);
  const waiting = () => calls().filter(({ permission }) => permission?.status === "pending");
  return {
    id,
    client,
    question,
    calls,
    waiting,
    async approvePlan(): Promise<void> {
      // The plan is the single open gate at this point. Approving it leads to five permission
      // requests that are pending together, and a test may rely on all five once this returns.
      await eventually(() => expect(client.gates(id)).toHaveLength(1));
      await client.sessions.allowPermission(id, client.gates(id)[0]?.id ?? "");
      await eventually(() => expect(waiting()).toHaveLength(5));
    },
    // The check is for exactly false, so a session missing from the store does not pass as
    // finished.
    isOver: () => eventually(() => expect(client.session(id)?.turnInFlight).toBe(false)),
  };
}

test("the long task waits for each answer, takes up a message, and ends", async () => {
  const { id, client, question, calls, waiting, approvePlan, isOver } = await startLongTask();
  const { sessions } = client;
  const answer = { state: "answered", text: "Ask Grace" };
  // The id is real but belongs to a question, so it cannot be used to allow a permission. The
  // question stays open and is answered next.
  await expect(sessions.allowPermission(id, question)).rejects.toThrow("no longer waiting");
  await sessions.answerUserInput(id, question, answer);
  // A question takes one answer; repeating it fails instead of overwriting the first.
  await expect(sessions.answerUserInput(id, question, answer)).rejects.toThrow("no longer waiting");
  // This is sent in the middle of the turn. The turn's text must quote it later, which shows that
  // the running turn took it up.
  await sessions.sendMessage(id, "Leave the vouchers alone");
  await approvePlan();
  // waiting() is evaluated once, before the loop, so the five requests stay fixed while each
  // approval changes the underlying calls.
  for (const { permission } of waiting()) {
    await sessions.allowPermission(id, permission?.id ?? "");
  }
  await isOver();

  const texts = client.texts(id).join("\n");
  expect(texts).toContain("**Ask Grace**");
  expect(texts).toContain("I take this into account from here on: “Leave the vouchers alone”");
  expect(texts).toContain("Totals are computed in whole cents");
  expect(calls().length).toBeGreaterThan(80);
  expect(calls().filter(({ state }) => state === "running")).toEqual([]);
});

test("a stop during parallel requests closes them all", async () => {
  const { id, client, question, calls, approvePlan, isOver } = await startLongTask();
  const answer = { state: "answered", choiceId: "keep" };
  await client.sessions.answerUserInput(id, question, answer);
  await approvePlan();
  // All five requests are still unanswered here, so the stop has to close them itself.
  await client.sessions.abortSession(id);
  await isOver();
  await eventually(() => {
    // The parallel requests are the last five calls. The filled array repeats one object, which is
    // harmless because it is just compared.
    expect(calls().slice(-5)).toMatchObject(Array(5).fill({ state: "stopped" }));
    expect(client.session(id)?.lastTurnStopped).toBe(true);
  });
});
