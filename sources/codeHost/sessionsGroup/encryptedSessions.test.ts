/** The sessions group in front of a sync client whose every step the test controls. */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, describe, expect, test, vi } from "vitest";
import { createStandaloneSyncClient } from "../syncClient/syncClient";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { createRoutedHost, type RoutedRequest } from "../testing/routedHost";
import { applyMetadataPatch } from "./metadataPatch";

vi.mock("../syncClient/syncClient", { spy: true });

function createEncryptedHost() {
  const routed = createRoutedHost({}, { syncCrypto: { create: vi.fn() } });
  const real: StandaloneSyncClient = vi
    .mocked(createStandaloneSyncClient)
    .mock.results.at(-1)?.value;
  const session = () => routed.state().sessions.get("s1");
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
    client.push.mockImplementationOnce(async () => {
      state().applySessions([
        { id: "s1", metadata: { title: "Old", theirs: 1 }, metadataVersion: 5 },
      ]);
      return false;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    expect(session()).toMatchObject({ metadata: { title: "New", theirs: 1 }, metadataVersion: 6 });
  });

  test("three conflicts fail a write, and the next one still runs", async () => {
    const { sessions, client, session } = createEncryptedHost();
    client.push.mockImplementation(async (_id, metadata) => "models" in metadata);
    const lost = sessions.patchSessionMetadata("s1", { title: "Lost" });
    const next = sessions.patchSessionMetadata("s1", { models: [] });
    await expect(lost).rejects.toThrow("The session metadata changed during the update.");
    await next;
    expect(client.push).toHaveBeenCalledTimes(4);
    expect(session()?.metadata).toEqual({ title: "Old", models: [] });
  });

  test("a session without a key is loaded first, and never counts as saved without one", async () => {
    const { sessions, client, session } = createEncryptedHost();
    client.hasKey.mockReturnValue(false);
    await expect(sessions.patchSessionMetadata("s1", { title: "New" })).rejects.toThrow(
      "Session encryption not found for s1.",
    );
    expect(client.push).not.toHaveBeenCalled();
    expect(session()?.metadata).toEqual({ title: "Old" });

    client.start.mockImplementation(async () => {
      client.hasKey.mockReturnValue(true);
      return true;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    expect(client.push).toHaveBeenCalledWith("s1", { title: "New" }, 2);
  });

  test("a write that outlives its session or its account stores nothing", async () => {
    const { host, sessions, client, state } = createEncryptedHost();
    client.push.mockImplementationOnce(async () => {
      state().deleteSession("s1");
      return true;
    });
    await sessions.patchSessionMetadata("s1", { title: "New" });
    client.push.mockImplementationOnce(async () => {
      host.clearAccountData();
      return true;
    });
    expect(state().sessions.size).toBe(0);
    await expect(sessions.patchSessionMetadata("s1", { title: "New" })).rejects.toThrow(
      "The active account changed",
    );
    expect(state().sessions.size).toBe(0);
  });

  test("the permission mode chosen last holds, even while the one before is being saved", async () => {
    const { sessions, client, routes, session } = createEncryptedHost();
    const sentModes: unknown[] = [];
    routes["POST /v1/agent-sessions/s1/permission-mode"] = ({ body }: RoutedRequest) =>
      sentModes.push(body.mode);
    await sessions.setPermissionMode("s1", "default");
    const pushed = deferred<boolean>();
    client.push.mockReturnValueOnce(pushed.promise);
    vi.useFakeTimers();
    const changes = ["bypassPermissions", "default"].map((mode) =>
      sessions.setPermissionMode("s1", mode),
    );
    await vi.advanceTimersByTimeAsync(1000);
    pushed.resolve(true);
    await Promise.all(changes);
    expect(sentModes.at(-1)).toBe("default");
    expect(session()).toMatchObject({
      permissionMode: "default",
      metadata: { currentOperatingModeZoda: "default" },
    });
  });

  test("saving a permission mode does not bring back a session deleted meanwhile", async () => {
    const { sessions, client, routes, session, state } = createEncryptedHost();
    routes["POST /v1/agent-sessions/s1/permission-mode"] = {};
    client.push.mockImplementationOnce(async () => {
      state().deleteSession("s1");
      return true;
    });
    await sessions.setPermissionMode("s1", "plan");
    expect(session()).toBeUndefined();
  });

  test("a send passes a pending rename, but fails with a pending configuration change", async () => {
    const { sessions, client } = createEncryptedHost();
    const pushed = deferred<boolean>();
    client.push.mockReturnValueOnce(pushed.promise).mockRejectedValueOnce(new Error("Offline."));
    const renaming = sessions.patchSessionMetadata("s1", { title: "New" });
    await sessions.sendMessage("s1", "first");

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
    expect(client.sendMessage.mock.calls.map(([, text]) => text)).toEqual(["first"]);
  });
});

describe("session views", () => {
  test("a transcript is released 750 ms after its last view hid, and reloaded when reopened", () => {
    vi.useFakeTimers();
    const { sessions, client, state } = createEncryptedHost();
    state().applySessionMessages("s1", []);
    sessions.onSessionVisible("s1", "left");
    sessions.onSessionVisible("s1", "right");
    sessions.onSessionHidden("s1", "left");
    vi.advanceTimersByTime(1000);
    sessions.onSessionHidden("s1", "right");
    vi.advanceTimersByTime(749);
    expect(client.leaveSession).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    sessions.onSessionVisible("s1");
    expect(client.leaveSession).toHaveBeenCalledTimes(1);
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
    sessions.onSessionVisible("s1");
    vi.advanceTimersByTime(1000);
    sessions.onSessionHidden("s1");
    host.clearAccountData();
    vi.advanceTimersByTime(1000);
    expect(client.leaveSession).not.toHaveBeenCalled();
  });

  test("a session without a key is fetched first, and a failure is reported", async () => {
    const { sessions, client, showError } = createEncryptedHost();
    client.hasKey.mockReturnValue(false);
    client.refreshSession.mockRejectedValue(new Error("Offline."));
    sessions.onSessionVisible("s1");
    await vi.waitFor(() =>
      expect(showError).toHaveBeenCalledWith(
        "Failed to load session messages.",
        new Error("Offline."),
      ),
    );
    expect(client.start).toHaveBeenCalledTimes(1);
  });
});
