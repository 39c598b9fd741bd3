/** A real code host on the local platform, opened the way the account runtime opens one. */
import { Encryption } from "@zanvo/sync";
import { bootstrapStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/hostBootstrap";
import type { SyncNotificationSinks } from "@zanvo/zoda/codeHost/syncClient/syncClientTypes";
import { pendingPermissionGates } from "@zanvo/zoda/projection/turns/permissionGates";
import { createStandaloneSignalRSyncUpdates } from "@zanvo/zoda/realtime/controlHub";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import { expect, onTestFinished, vi } from "vitest";
import {
  startTestPlatform,
  type TestAccount,
  type TestPlatform,
} from "../../../dev/platform/testing/testPlatform";

export type TestClient = ReturnType<typeof createClient>;

/** Generous, because only a failing test ever waits this long. */
export const PATIENCE_MS = 30_000;

export function eventually<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, { timeout: PATIENCE_MS, interval: 10 });
}

export async function openPlatform(): Promise<TestPlatform> {
  const platform = await startTestPlatform();
  onTestFinished(() => platform.close());
  return platform;
}

/** Resolves once the hub is connected and the client has caught up. */
export async function openClient(
  platform: TestPlatform,
  account: TestAccount,
  sinks?: SyncNotificationSinks,
): Promise<TestClient> {
  const connections = platform.hub.connectionCount();
  const client = createClient(account, sinks);
  await client.open();
  await eventually(() => expect(platform.hub.connectionCount()).toBeGreaterThan(connections));
  // The sessions load twice: with the bootstrap, and once the hub is connected.
  await eventually(() => {
    const { status, requestGeneration } = client.state().resourceStates.sessions;
    expect(status === "ready" && requestGeneration >= 2).toBe(true);
  });
  return client;
}

export function createClient(firstAccount: TestAccount, sinks?: SyncNotificationSinks) {
  let account = firstAccount;
  const errors: [message: string, error: unknown][] = [];
  const notifications: SessionNotification[] = [];
  const dismissed: SessionNotification[] = [];
  const requests = new Set<Promise<unknown>>();

  const { host, dispose } = bootstrapStandaloneZanvoZodaHost({
    serverPersistence: true,
    serverUrl: account.serverUrl,
    accessToken: async () => account.accessToken,
    accountContentKey: async () => account.contentKey,
    syncCrypto: Encryption,
    syncUpdates: createStandaloneSignalRSyncUpdates(),
    fetchImpl(url, init) {
      const request = fetch(url, init).finally(() => requests.delete(request));
      requests.add(request);
      return request;
    },
    deliverSessionNotification: (_sessionId, notification) => notifications.push(notification),
    dismissSessionNotification: (_sessionId, notification) => dismissed.push(notification),
    ...sinks,
    ui: { showError: (message, error) => errors.push([message, error]) },
  });
  const state = () => host.store.getSnapshot();
  const messages = (sessionId: string) => state().sessionMessages.get(sessionId)?.messages ?? [];

  function close(): void {
    host.clearAccountData();
    dispose();
  }
  onTestFinished(close);

  return {
    host,
    sessions: host.sessions,
    errors,
    notifications,
    dismissed,
    state,
    messages,
    close,
    session: (sessionId: string) => state().sessions.get(sessionId),
    texts: (sessionId: string) => messages(sessionId).map(({ text }) => text),
    gates: (sessionId: string) => pendingPermissionGates(messages(sessionId)),
    idle: () => eventually(() => expect(requests.size).toBe(0)),

    /** Null while the client says that it does not know. */
    permissionMode(sessionId: string): string | null {
      const session = state().sessions.get(sessionId);
      return session?.uncertainPermissionMode ? null : (session?.permissionMode ?? null);
    },

    /** With another account of the same server, the host switches in place before this returns. */
    async open(next = account): Promise<void> {
      account = next;
      const { accountId, serverUrl } = account;
      host.ui = { ...host.ui, accountSession: { accountId, serverUrl } };
      host.clearAccountData();
      await host.hydrateAccountBootstrap(await host.api.fetchJson("/v3/bootstrap"), accountId);
      await host.sessions.refreshSessions();
    },

    /** Shows the session as a screen does, and waits for its transcript. */
    async show(sessionId: string): Promise<void> {
      host.sessions.onSessionVisible(sessionId);
      await eventually(() =>
        expect(state().sessionMessages.get(sessionId)?.loadState).toEqual({
          status: "ready",
          error: null,
        }),
      );
    },

    /** Returns a function that reads the queue as a subscribed screen sees it. */
    watchQueue(sessionId: string): () => readonly QueuedMessage[] {
      let queue: readonly QueuedMessage[] = [];
      host.sessions.subscribeQueuedMessages(sessionId, (latest) => {
        queue = latest;
      });
      return () => queue;
    },
  };
}
