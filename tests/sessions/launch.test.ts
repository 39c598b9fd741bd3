/*
 * Starts, stops and resumes sessions through the launch functions and checks both what they return
 * and what the client's store then shows. signIn gives each test its own platform, account and
 * open client. The launch functions are not handed that client, so a session they start has to
 * reach its store by way of the server.
 */
import { resumeZodaSession } from "@zanvo/zoda/zodaSessions/launch/resumeSession";
import {
  StartSessionOutcomeUnknownError,
  startPlainChat,
  startZodaSession,
} from "@zanvo/zoda/zodaSessions/launch/startSession";
import { listZodaSessionModels } from "@zanvo/zoda/zodaSessions/models/modelCatalogRead";
import { expect, test } from "vitest";
import { lostResponse } from "../../dev/platform/testing/testPlatform";
import { eventually, openClient, openPlatform } from "./testing/testClient";

async function signIn() {
  const platform = await openPlatform();
  const account = await platform.createAccount();
  const client = await openClient(platform, account);
  return { platform, account, client, executionEnvironmentId: account.workspaces.environment.id };
}

test("a session starts with a listed model, is stopped, and resumes", async () => {
  const { account, client, executionEnvironmentId } = await signIn();
  const workspaceId = account.workspaces.initial.id;
  const model = (await listZodaSessionModels(account.machine.id)).at(-1);
  // Without this check an empty catalog would leave model undefined, and the test would no longer
  // prove that a chosen model is kept.
  expect(model).toBeDefined();

  const { sessionId, ...started } = await startZodaSession({
    executionEnvironmentId,
    workspaceId,
    model,
  });
  expect(started).toMatchObject({ workspaceId, kind: "zoda" });
  await eventually(() =>
    expect(client.session(sessionId)?.metadata).toMatchObject({ zodaConfig: { modelMode: model } }),
  );

  await client.sessions.sendMessage(sessionId, "wait");
  // The turn has to settle into its waiting state before the stop, so that the abort meets a turn
  // that has begun.
  await account.machine.settled();
  await client.sessions.abortSession(sessionId);
  await eventually(() => expect(client.session(sessionId)?.active).toBe(false));
  expect(await resumeZodaSession({ sessionId, executionEnvironmentId })).toEqual({
    sessionId,
    resumed: true,
  });
  await eventually(() => expect(client.session(sessionId)?.active).toBe(true));
});

test("a plain chat starts without a workspace", async () => {
  const { executionEnvironmentId } = await signIn();
  expect(await startPlainChat({ executionEnvironmentId })).toMatchObject({
    kind: "plain-chat",
    workspaceId: null,
  });
});

test("a start whose response is lost has an unknown outcome and is not repeated", async () => {
  const { platform, client, executionEnvironmentId } = await signIn();
  const isStart = (path: string) => path.endsWith("/v1/agent-sessions");
  // The request goes through before its response is dropped, so the session does exist on the
  // server while the caller cannot know it. Responses to other paths pass unchanged.
  platform.interceptRequests(async (request, proceed) => {
    const response = await proceed();
    return isStart(request.url) ? lostResponse() : response;
  });

  await expect(startZodaSession({ executionEnvironmentId })).rejects.toBeInstanceOf(
    StartSessionOutcomeUnknownError,
  );
  // The session still appears in the store, which is how a user finds it after the unknown
  // outcome.
  await eventually(() => expect(client.state().sessions.size).toBe(1));
  await client.idle();
  // The count comes after client.idle, so that work still going on in the client has ended. A
  // repeated start would make it 2.
  expect(platform.requests.filter(({ path }) => isStart(path))).toHaveLength(1);
});
