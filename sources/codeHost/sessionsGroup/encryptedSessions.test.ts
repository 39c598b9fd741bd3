/** The sessions group in front of a sync client whose every step the test controls. */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, describe, expect, test, vi } from "vitest";
import { createStandaloneSyncClient } from "../syncClient/syncClient";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { createRoutedHost, type RoutedRequest } from "../testing/routedHost";
import { applyMetadataPatch } from "./metadataPatch";

// Spying keeps the real implementation and records what it returned, which is how the tests get
// hold of the client that the host creates internally.
vi.mock("../syncClient/syncClient", { spy: true });

type Action = (sessions: StandaloneZanvoZodaHost["sessions"]) => Promise<unknown>;

/**
 * Builds a host with encryption and replaces the client's steps with ones that succeed at once.
 * Each test then overrides only the step it is about.
 */
function createEncryptedHost() {
  const routed = createRoutedHost({}, { syncCrypto: { create: vi.fn() } });
  // The last recorded result belongs to the host created just above, even when earlier tests have
  // created others.
  const real: StandaloneSyncClient = vi
    .mocked(createStandaloneSyncClient)
    .mock.results.at(-1)?.value;
  // A function rather than a value, so each call sees the current record instead of the one from
  // setup.
  const session = () => routed.state().sessions.get("s1");
  // Starts at metadata version 1, so the first successful write is pushed as version 2.
  routed.state().applySessions([{ id: "s1", metadata: { title: "Old" }, metadataVersion: 1 }]);
  const client = {
    hasKey: vi.spyOn(real, "hasKey").mockReturnValue(true),
    start: vi.spyOn(real, "start").mockResolvedValue(true),
    refreshSession: vi
      .spyOn(real, "refreshSession")
      .mockImplementation(async () => session() ?? null),
    push: vi.spyOn(real, "pushSessionMetadata").mockResolvedValue(true),
    sendMessage: vi.spyOn(real, "sendMessage").mockResolvedValue(),
    loadMessages: vi.spyOn(real, "loadMessages").mockResolvedValue(),
    leaveSession: vi.spyOn(real, "leaveSession").mockReturnValue(true),
    stop: vi.spyOn(real, "stop"),
  };
  return { ...routed, sessions: routed.host.sessions, session, client };
}

afterEach(() => vi.useRealTimers());

describe("metadata writes", () => {
  test("the configuration is merged key by key", () => {
    const stored = {
      title: "T",
      zodaConfig: {
        modelMode: "m",
        piGrant: "g",
        experimentOverrides: { projectIdeas: true, quickChoice: false, other: true },
      },
    };
    // Strict equality also rejects keys left behind as undefined. Null removes a key, the model
    // mode survives because the patch does not mention it, and the stored override "other" is
    // absent from the result.
    expect(
      applyMetadataPatch(stored, {
        zodaConfig: { piGrant: null, experimentOverrides: { projectIdeas: null } },
      }),
    ).toStrictEqual({
      title: "T",
      zodaConfig: { modelMode: "m", experimentOverrides: { quickChoice: false } },
    });
  });

  test("a conflict is retried on the refreshed record", async () => {
    const { sessions, client, state, session } = createEncryptedHost();
    // Returning false reports a conflict. The record stored first plays the part of another writer
    // that reached version 5.
    client.push.mockImplementationOnce(async () => {
      state().applySessions([
        { id: "s1", metadata: { title: "Old", theirs: 1 }, metadataVersion: 5 },
      ]);
      return false;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    // The patch is applied again to the refreshed record, so the other writer's field survives and
    // version 5 becomes 6.
    expect(session()).toMatchObject({ metadata: { title: "New", theirs: 1 }, metadataVersion: 6 });
  });

  test("three conflicts fail a write, and the next one still runs", async () => {
    const { sessions, client, session } = createEncryptedHost();
    // Accepts only metadata that contains models, so each attempt of the first write conflicts and
    // the second write succeeds at once.
    client.push.mockImplementation(async (_id, metadata) => "models" in metadata);
    const lost = sessions.patchSessionMetadata("s1", { title: "Lost" });
    const next = sessions.patchSessionMetadata("s1", { models: [] });
    await expect(lost).rejects.toThrow("The session metadata changed during the update.");
    await next;
    // Three attempts for the lost write and one for the next.
    expect(client.push).toHaveBeenCalledTimes(4);
    // The old title shows that nothing of the failed patch leaked into the write behind it.
    expect(session()?.metadata).toEqual({ title: "Old", models: [] });
  });

  test("a session without a key is loaded first, and never counts as saved without one", async () => {
    const { sessions, client, session } = createEncryptedHost();
    // Starting the client succeeds but yields no key, so the write must reject instead of passing
    // for saved.
    client.hasKey.mockReturnValue(false);
    await expect(sessions.patchSessionMetadata("s1", { title: "New" })).rejects.toThrow(
      "Session encryption not found for s1.",
    );
    expect(client.push).not.toHaveBeenCalled();
    expect(session()?.metadata).toEqual({ title: "Old" });

    // This time starting the client makes the key available, as a real load would.
    client.start.mockImplementation(async () => {
      client.hasKey.mockReturnValue(true);
      return true;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    // Version 2 is one above the stored 1, so the rejected attempt did not use up a version.
    expect(client.push).toHaveBeenCalledWith("s1", { title: "New" }, 2);
  });

  test("a session whose metadata is not decrypted yet is loaded before it is patched", async () => {
    const { sessions, client, state, session } = createEncryptedHost();
    // The key is present here, so the missing metadata alone must cause the refresh.
    state().applySessions([{ id: "s1", metadata: null, metadataVersion: 2 }]);
    client.refreshSession.mockImplementation(async () => {
      state().applySessions([{ id: "s1", metadata: { kept: true }, metadataVersion: 2 }]);
      return session() ?? null;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    // Had the patch been applied to the null metadata, the field "kept" would have been lost on
    // the server.
    expect(client.push).toHaveBeenCalledWith("s1", { kept: true, title: "New" }, 3);
  });

  test.each(["start", "refreshSession"] as const)(
    "an account change during %s ends the write and the one behind it",
    async (step) => {
      const { host, sessions, client } = createEncryptedHost();
      // Only the first check finds no key, which sends the write through both starting the client
      // and refreshing the session.
      client.hasKey.mockReturnValueOnce(false);
      client.start.mockImplementationOnce(async () => {
        if (step === "start") host.clearAccountData();
        return true;
      });
      client.refreshSession.mockImplementationOnce(async () => {
        host.clearAccountData();
        return null;
      });
      // Both writes are requested before the account changes, so the second is still waiting
      // behind the first at that moment.
      const writes = ["One", "Two"].map((title) => sessions.patchSessionMetadata("s1", { title }));
      await Promise.all(
        writes.map((write) => expect(write).rejects.toThrow("The active account changed")),
      );
      // The waiting write ends without starting the client again, which would act for the next
      // account.
      expect(client.start).toHaveBeenCalledOnce();
      expect(client.refreshSession).toHaveBeenCalledTimes(step === "start" ? 0 : 1);
      expect(client.push).not.toHaveBeenCalled();
    },
  );

  test("a write that outlives its session or its account stores nothing", async () => {
    const { host, sessions, client, state } = createEncryptedHost();
    // The session disappears while its metadata is being pushed. The write still resolves, but
    // must not put the record back.
    client.push.mockImplementationOnce(async () => {
      state().deleteSession("s1");
      return true;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    client.push.mockImplementationOnce(async () => {
      host.clearAccountData();
      return true;
    });
    // Checked before the second write, so this result belongs to the first one alone.
    expect(state().sessions.size).toBe(0);
    await expect(sessions.patchSessionMetadata("s1", { title: "New" })).rejects.toThrow(
      "The active account changed",
    );
    expect(state().sessions.size).toBe(0);
  });

  test("the permission mode chosen last holds, even while the one before is being saved", async () => {
    const { sessions, client, routes, session } = createEncryptedHost();
    // Collects the modes in the order in which the agent receives them.
    const sentModes: unknown[] = [];
    routes["POST /v1/agent-sessions/s1/permission-mode"] = ({ body }: RoutedRequest) =>
      sentModes.push(body.mode);
    await sessions.setPermissionMode("s1", "default");
    // Holds back the save that belongs to the first of the two changes below.
    const pushed = deferred<boolean>();
    client.push.mockReturnValueOnce(pushed.promise);
    vi.useFakeTimers();
    // Both changes are requested back to back, so the second arrives while the first is
    // unfinished.
    const changes = ["bypassPermissions", "default"].map((mode) =>
      sessions.setPermissionMode("s1", mode),
    );
    await vi.advanceTimersByTimeAsync(1000);
    pushed.resolve(true);
    await Promise.all(changes);
    // Looks only at the last request, so the number of requests sent on the way is left open.
    expect(sentModes.at(-1)).toBe("default");
    expect(session()).toMatchObject({
      permissionMode: "default",
      metadata: { currentOperatingModeZoda: "default" },
    });
  });

  test("a mode that a failed change leaves unknown is settled once the server answers again", async () => {
    const { sessions, routes, session } = createEncryptedHost();
    const told: unknown[] = [];
    const tell = ({ body }: RoutedRequest): object => {
      told.push(body.mode);
      return {};
    };
    // The first request is accepted and noted; once a mode has been told, requests get a 503 until
    // the route is replaced.
    routes["POST /v1/agent-sessions/s1/permission-mode"] = (request: RoutedRequest) =>
      told.length === 0 ? tell(request) : new Response("", { status: 503 });
    vi.useFakeTimers();
    await expect(sessions.setPermissionMode("s1", "bypassPermissions")).rejects.toThrow();
    // The record names the mode still to be settled, because the agent may be running in another
    // one.
    expect(session()?.uncertainPermissionMode).toBe("default");
    routes["POST /v1/agent-sessions/s1/permission-mode"] = tell;
    // No further call is made by the test: moving the clock is enough for the group to try again
    // by itself.
    await vi.advanceTimersByTimeAsync(2000);
    expect(told.at(-1)).toBe("default");
    expect(session()).toMatchObject({ permissionMode: "default", uncertainPermissionMode: null });
  });

  test("saving a permission mode does not bring back a session deleted meanwhile", async () => {
    const { sessions, client, routes, session, state } = createEncryptedHost();
    routes["POST /v1/agent-sessions/s1/permission-mode"] = {};
    // The deletion happens during the push, after the change has begun, so storing the mode
    // afterwards could create the session anew.
    client.push.mockImplementationOnce(async () => {
      state().deleteSession("s1");
      return true;
    });
    await sessions.setPermissionMode("s1", "plan");
    expect(session()).toBeUndefined();
  });

  // Each of these actions depends on the session's configuration, so none may run ahead of a
  // change that is still being saved.
  test.each<[string, Action]>([
    ["a send", (s) => s.sendMessage("s1", "hi")],
    ["a fork", (s) => s.forkConversation("s1", { operationId: "o", messageSeq: 1 })],
    ["queueing", (s) => s.queueMessage("s1", "hi")],
    ["a queue edit", (s) => s.updateQueuedMessage("s1", "q", "hi", { version: 1 })],
    ["sending a queued message now", (s) => s.sendQueuedMessageNow("s1", "q")],
  ])("%s waits for the later of two configuration changes", async (_name, act) => {
    const { sessions, client } = createEncryptedHost();
    const pushed = deferred<boolean>();
    // The first push succeeds at once, and the second stays open until the test decides its
    // outcome.
    client.push.mockResolvedValueOnce(true).mockReturnValueOnce(pushed.promise);
    const configure = () => sessions.patchSessionMetadata("s1", { zodaConfig: {} });
    const [earlier, later] = [configure(), configure()];
    // With the earlier change finished, only the later one can still hold the action back.
    await earlier;
    const outcomes = Promise.allSettled([later, act(sessions)]);
    pushed.reject(new Error("Offline."));
    // The action fails with the error of the later change, which it can only know by having waited
    // for it.
    expect((await outcomes)[1]).toMatchObject({ reason: { message: "Offline." } });
  });

  test("a message is not handed to the next account's client", async () => {
    const { host, sessions, client } = createEncryptedHost();
    // Not awaited, so the account is cleared before the message has reached the client.
    const sending = sessions.sendMessage("s1", "private");
    host.clearAccountData();
    await expect(sending).rejects.toThrow("Nothing was sent.");
    expect(client.stop).toHaveBeenCalledOnce();
    expect(client.sendMessage).not.toHaveBeenCalled();
  });

  test("a send passes a pending rename, but fails with a pending configuration change", async () => {
    const { sessions, client } = createEncryptedHost();
    const pushed = deferred<boolean>();
    // The rename's push is held, and the configuration change behind it is set to fail.
    client.push.mockReturnValueOnce(pushed.promise).mockRejectedValueOnce(new Error("Offline."));
    const renaming = sessions.patchSessionMetadata("s1", { title: "New" });
    // Awaited while the rename is still open: if sending waited for renames, the test would hang
    // here.
    await sessions.sendMessage("s1", "first");

    // The second message is requested after the configuration change, so it must share that
    // change's failure.
    const outcomes = Promise.allSettled([
      renaming,
      sessions.patchSessionMetadata("s1", { zodaConfig: {} }),
      sessions.sendMessage("s1", "second"),
    ]);
    pushed.resolve(true);
    expect(await outcomes).toMatchObject([
      { status: "fulfilled" },
      { status: "rejected" },
      { reason: { message: "Offline." } },
    ]);
    // The second message never reached the client, since it would have run under a configuration
    // that was not saved.
    expect(client.sendMessage.mock.calls.map(([, text]) => text)).toEqual(["first"]);
  });
});

describe("messages", () => {
  const inMode = (permissionMode: string) => ({ id: "s1", permissionMode, agentState: {} });

  // In these rows the bypass mode is sent only when the screen and the refreshed record agree on
  // it; if either shows a stricter mode, the stricter one goes out.
  test.each([
    { shown: "bypassPermissions", stored: "ask", sent: "ask" },
    { shown: "bypassPermissions", stored: "bypassPermissions", sent: "bypassPermissions" },
    { shown: "acceptEdits", stored: "bypassPermissions", sent: "acceptEdits" },
  ])("with $shown on the screen and $stored stored since, $sent is sent", async (modes) => {
    const { sessions, client, state } = createEncryptedHost();
    state().applySessions([inMode(modes.shown)]);
    // The refresh before sending brings in the stored mode, so the record changes after the caller
    // has read the screen.
    client.refreshSession.mockImplementation(async () => {
      state().applySessions([inMode(modes.stored)]);
      return null;
    });
    await sessions.sendMessage("s1", "hi", { meta: { permissionMode: modes.shown } });
    expect(client.sendMessage).toHaveBeenCalledWith("s1", "hi", {
      meta: { permissionMode: modes.sent },
    });
  });

  test("right after a reload, the session is read before its first message is encrypted", async () => {
    const { sessions, client, state } = createEncryptedHost();
    client.hasKey.mockReturnValue(false);
    client.refreshSession.mockImplementation(async () => {
      client.hasKey.mockReturnValue(true);
      state().applySessions([inMode("ask")]);
      return null;
    });
    // The expectation sits inside the mock, so sending itself fails if the key is not there yet.
    client.sendMessage.mockImplementation(async () => expect(client.hasKey("s1")).toBe(true));
    await sessions.sendMessage("s1", "first");
    await sessions.sendMessage("s1", "second");
    // The second message does not read the session again.
    expect(client.refreshSession).toHaveBeenCalledOnce();
  });

  test("a session that another device has deleted takes no message, and says why", async () => {
    const { sessions, client, state } = createEncryptedHost();
    // The deletion becomes known only through this refresh, after the caller has asked to send.
    client.refreshSession.mockImplementation(async () => {
      state().deleteSession("s1");
      return null;
    });
    await expect(sessions.sendMessage("s1", "hi")).rejects.toThrow(
      "This session no longer exists.",
    );
  });
});

describe("session views", () => {
  test("a transcript is released 750 ms after its last view hid, and reloaded when reopened", () => {
    vi.useFakeTimers();
    const { sessions, client, state } = createEncryptedHost();
    // Gives the session a stored transcript, so there is something to release.
    state().applySessionMessages("s1", []);
    sessions.onSessionVisible("s1", "left");
    sessions.onSessionVisible("s1", "right");
    // The right view is still open, so even a full second must not release the transcript.
    sessions.onSessionHidden("s1", "left");
    vi.advanceTimersByTime(1000);
    sessions.onSessionHidden("s1", "right");
    // One millisecond short of the delay, which starts when the last view hides and not when the
    // first does.
    vi.advanceTimersByTime(749);
    expect(client.leaveSession).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    sessions.onSessionVisible("s1");
    expect(client.leaveSession).toHaveBeenCalledTimes(1);
    // The first two openings do not force a load. The third follows the release and must, because
    // the transcript has been given up.
    expect(client.loadMessages.mock.calls.map(([, options]) => options?.force)).toEqual([
      false,
      false,
      true,
    ]);
  });

  test("a quick return or a cleared account cancels the release", () => {
    vi.useFakeTimers();
    const { host, sessions, client } = createEncryptedHost();
    sessions.onSessionHidden("s1");
    // Returning before the delay has passed cancels the release, so the second that follows
    // changes nothing.
    sessions.onSessionVisible("s1");
    vi.advanceTimersByTime(1000);
    sessions.onSessionHidden("s1");
    // The pending release belongs to the cleared account and must not run against the next one.
    host.clearAccountData();
    vi.advanceTimersByTime(1000);
    expect(client.leaveSession).not.toHaveBeenCalled();
  });

  test("a view of the previous account loads nothing for the next one", async () => {
    vi.useFakeTimers();
    const { host, sessions, client } = createEncryptedHost();
    // Without a key the view has to refresh the session first, which leaves a gap for the account
    // to change.
    client.hasKey.mockReturnValue(false);
    sessions.onSessionVisible("s1");
    host.clearAccountData();
    // Moves the clock by nothing, only to let the pending promises settle.
    await vi.advanceTimersByTimeAsync(0);
    expect(client.refreshSession).toHaveBeenCalledTimes(1);
    expect(client.loadMessages).not.toHaveBeenCalled();
  });

  test("a session without a key is fetched alone, and a failure is reported", async () => {
    const { sessions, client, showError, state } = createEncryptedHost();
    // Reads the load state from the store, which is what a view would show while waiting.
    const status = () => state().sessionMessages.get("unknown")?.loadState.status;
    client.hasKey.mockReturnValue(false);
    client.refreshSession.mockRejectedValue(new Error("Offline."));
    sessions.onSessionVisible("unknown");
    // The loading state appears at once, before the request has had a chance to settle.
    expect(status()).toBe("loading");
    await vi.waitFor(() =>
      expect(showError).toHaveBeenCalledWith(
        "Failed to load session messages.",
        new Error("Offline."),
      ),
    );
    // The state returns from loading to idle, so a failed fetch does not leave the view waiting.
    expect(status()).toBe("idle");
    // Opening one session must not start the whole client; the refresh of that session is enough.
    expect(client.start).not.toHaveBeenCalled();
  });
});
