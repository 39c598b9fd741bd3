/** Runs in Chromium, whose lists are those of the users: Node's grow expensive beyond 16,000 entries. */
import {
  buildAgentDisplayItems,
  shareUnchangedDisplayItems,
} from "@zanvo/zoda/agentChat/displayItems/buildDisplayItems";
import type { AgentDisplayItem } from "@zanvo/zoda/agentChat/displayItems/displayItemTypes";
import { createExplanationKeeper } from "@zanvo/zoda/agentChat/transcript/explanations";
import { createChatRuntime } from "@zanvo/zoda/app/transcript/chatAdapter";
import { type EncryptedSession, encryptSession, startClient } from "./encryptedSessions";
import { median, milliseconds } from "./timing";

/** Three whole turns, so that every kind of row is the new one. */
const NEW_ROWS = 60;

const sessions = new Map<number, EncryptedSession>();

/** The time from a reload that finds one new row to the items that show it. */
export async function timeNewRow(rowCount: number): Promise<number> {
  const session = sessions.get(rowCount) ?? (await encryptSession(`of${rowCount}`, rowCount));
  sessions.set(rowCount, session);
  const { client, server, store, rowsInStore } = await startClient([session]);
  const runtime = createChatRuntime(store);
  const keepExplanations = createExplanationKeeper();
  let items: readonly AgentDisplayItem[] = [];
  const showNewRow = async (): Promise<void> => {
    await client.loadMessages(session.id, { force: true });
    const { messages } = runtime.getMessages(session.id);
    const built = buildAgentDisplayItems({ messages, showThinking: true, turnInFlight: true });
    items = shareUnchangedDisplayItems(items, keepExplanations(built));
  };

  server.rowLimit = rowCount - NEW_ROWS;
  await showNewRow();
  const times: number[] = [];
  while (server.rowLimit < rowCount) {
    server.rowLimit += 1;
    times.push(await milliseconds(showNewRow));
  }
  if (rowsInStore(session.id) !== rowCount) throw new Error("Rows were lost.");
  client.stop();
  return median(times);
}
