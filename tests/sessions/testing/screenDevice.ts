/** A device whose user looks at all sessions of the account at once, but for one that stays closed. */
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { TestAccount, TestPlatform } from "../../../dev/platform/testing/testPlatform";
import { eventually, openClient, type TestClient } from "./testClient";

export type ScreenDevice = Awaited<ReturnType<typeof openDevice>>;

export async function openDevice(platform: TestPlatform, account: TestAccount, closedId: string) {
  const client: TestClient = await openClient(platform, account);
  const queues = new Map<string, () => readonly QueuedMessage[]>();
  const modeChanges: Promise<void>[] = [];
  let isLocked = false;
  const queue = (id: string) => queues.get(id)?.() ?? [];
  const sessionIds = () => [...client.state().sessions.keys()];

  const openIds = () => sessionIds().filter((id) => id !== closedId);

  /** Shows the sessions that are new, and presses "Try again" where a transcript failed to load. */
  function showAll(): void {
    for (const id of openIds()) {
      const hasFailed = client.state().sessionMessages.get(id)?.loadState.status === "error";
      if (hasFailed || !queues.has(id)) client.sessions.onSessionVisible(id);
      if (queues.has(id)) continue;
      queues.set(id, client.watchQueue(id));
      client.sessions.listQueuedMessages(id).catch(() => undefined);
    }
  }

  return {
    ...client,
    queue,
    openIds,
    showAll,

    async readAll(): Promise<void> {
      showAll();
      for (const id of openIds()) {
        await client.show(id);
        await client.sessions.listQueuedMessages(id);
      }
    },

    isLocked: () => isLocked,
    changeMode(id: string, mode: string): Promise<void> {
      const change = client.sessions.setPermissionMode(id, mode);
      modeChanges.push(change);
      return change;
    },

    async lockAndUnlock(): Promise<void> {
      isLocked = true;
      // A device that is locked during a change cannot see what another one chooses in that moment.
      await Promise.allSettled(modeChanges);
      queues.clear();
      await client.open().catch(() => eventually(() => client.open()));
      isLocked = false;
    },

    /** The local ids of all messages, in the transcripts and in the queues. */
    submittedIds: () =>
      sessionIds().flatMap((id) => [
        ...client
          .messages(id)
          .filter(({ kind }) => kind === "user-text")
          .map(({ localId }) => localId),
        ...queue(id).map(({ localId }) => localId),
      ]),

    /** All that a screen can show. */
    view() {
      const { sessions, sessionMessages, streamingText } = client.state();
      const entries = [...sessions.values()].map((session) => {
        const { id, metadata, metadataVersion, archived, lastMessageAt, lastMessagePreview } =
          session;
        const { active, attention, lastTurnStopped } = session;
        const isWorking = session.thinking || session.turnInFlight === true;
        const { messages, loadState } = sessionMessages.get(id) ?? {};
        // Streamed text has no past, so who has just opened the account lacks that of a running turn.
        const isStreaming = !isWorking && streamingText.has(id);
        return [
          id,
          {
            ...{ metadata, metadataVersion, archived, lastMessageAt, lastMessagePreview },
            ...{ active, attention, lastTurnStopped, isWorking, isStreaming },
            ...{ messages, loadState, queue: queue(id) },
          },
        ];
      });
      return Object.fromEntries(entries);
    },
  };
}
