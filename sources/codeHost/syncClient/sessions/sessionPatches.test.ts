/*
 * Checks how single changes reach a session: metadata that the client writes, and updates that the
 * hub delivers. The versions decide which metadata counts, and the recorded requests show what was
 * sent, fetched or left out. The later tests deliver updates while a load, a decryption or a
 * refresh is still under way.
 */
import { expect, test } from "vitest";
import { seal } from "../testing/scriptedServer";
import {
  advance,
  agentEvent,
  agentText,
  holdNextDecryption,
  PAGE,
  REFRESH,
  SESSION,
  startTestSyncClient,
} from "../testing/testSyncClient";

// The store holds version 1, which is sent as expectedVersion, and 2 is the version being written.
// A conflict needs both the status 409 and the code session_metadata_changed. If either differs,
// the call throws.
test("a metadata write names the version it builds on, and only a conflict gives false", async () => {
  const { client, server } = await startTestSyncClient();
  const push = () => client.pushSessionMetadata(SESSION, { title: "new" }, 2);
  expect(await push()).toBe(true);
  expect(server.requests).toEqual([
    {
      line: "PATCH /v1/sessions/sess_1/metadata",
      body: { metadata: seal({ title: "new" }), metadataVersion: 2, expectedVersion: 1 },
    },
  ]);
  server.refuseNext(/PATCH/, 409, "session_metadata_changed");
  expect(await push()).toBe(false);
  server.refuseNext(/PATCH/, 409, "other");
  await expect(push()).rejects.toThrow("HTTP 409");
  server.refuseNext(/PATCH/, 500, "session_metadata_changed");
  await expect(push()).rejects.toThrow("HTTP 500");
});

// Null here means unreadable, not empty. A write would replace contents that the client never saw,
// so it fails before any request is sent. The command runtime is not shown either, as it would
// look like the whole metadata.
test("metadata that does not decrypt is neither overwritten nor overlaid", async () => {
  const { client, server, session } = await startTestSyncClient({ metadata: "AAAA" });
  server.append(SESSION, agentEvent({ t: "command-runtime", loopActive: true }));
  await client.loadMessages(SESSION);
  expect(session()?.metadata).toBeNull();
  await expect(client.pushSessionMetadata(SESSION, { title: "x" }, 2)).rejects.toThrow(
    "cannot be read",
  );
  expect(server.received(/PATCH/)).toEqual([]);
});

// The session starts at metadata version 1. Version 2 replaces the title and version 0 is too old.
// A null value at version 7 leaves metadata alone but empties agentState and moves its version to
// 7. A missing version or an archived value that is no boolean is ignored, and "idle" is stored as
// null.
test.each([
  [{ metadata: { version: 2, value: seal({ title: "new" }) } }, { metadata: { title: "new" } }],
  [{ metadata: { version: 0, value: seal({ title: "old" }) } }, { metadata: { title: SESSION } }],
  [{ metadata: { version: 7, value: null } }, { metadataVersion: 1, attention: "error" }],
  [
    { metadata: { value: seal({}) }, archived: "yes" },
    { metadataVersion: 1, archived: false },
  ],
  [{ agentState: { version: 7, value: null } }, { agentState: {}, agentStateVersion: 7 }],
  [
    { attention: "idle", archived: true },
    { attention: null, archived: true },
  ],
])("the update %j gives %j", async (body, expected) => {
  const { hub, session } = await startTestSyncClient({ attention: "error" });
  await hub.update({ t: "update-session", id: SESSION, ...body });
  expect(session()).toMatchObject(expected);
});

test("a new message refreshes only the preview of a transcript that is not loaded", async () => {
  const { server, hub, session } = await startTestSyncClient();
  server.append(SESSION, agentText("news"));
  await hub.update({ t: "new-message", sid: SESSION });
  expect(session()?.lastMessagePreview).toBe("news");
  expect(server.received(PAGE)).toEqual([]);
});

test("a message that arrives during the first load is not missed", async () => {
  const { client, server, hub, texts } = await startTestSyncClient();
  // The page was asked for before the row existed, so a further read has to bring it.
  const release = server.holdNext(PAGE);
  const load = client.loadMessages(SESSION);
  await advance();
  server.append(SESSION, agentText("news"));
  await hub.update({ t: "new-message", sid: SESSION });
  release();
  await advance(800);
  await load;
  expect(texts()).toEqual(["news"]);
});

// At version 0 there is nothing that a write could destroy, so null metadata does not block it.
// The unknown sess_2 also gives true, though the single recorded request shows that nothing was
// sent for it.
test("a session that never had metadata takes its first write; one without a key sends none", async () => {
  const { client, server } = await startTestSyncClient({ metadata: null, metadataVersion: 0 });
  expect(await client.pushSessionMetadata(SESSION, { title: "x" }, 1)).toBe(true);
  expect(await client.pushSessionMetadata("sess_2", { title: "x" }, 1)).toBe(true);
  expect(server.requests).toMatchObject([{ body: { expectedVersion: 0 } }]);
});

// The update passes its first checks while the session still exists. It has to look again after
// decryption, because the deletion came in between.
test("an update that is being decrypted does not bring its deleted session back", async () => {
  const { hub, sessionIds } = await startTestSyncClient();
  const release = holdNextDecryption();
  await hub.update({ t: "update-session", id: SESSION, metadata: { version: 2, value: seal({}) } });
  await hub.update({ t: "delete-session", sid: SESSION });
  release();
  await advance();
  expect(sessionIds()).toEqual([]);
});

test.each([
  { t: "update-session", id: "sess_2" },
  { t: "new-message", sid: "sess_2" },
])("a $t update fetches a session whose creation was missed", async (body) => {
  const { server, hub, session } = await startTestSyncClient();
  server.addSession("sess_2");
  await hub.update(body);
  expect(session("sess_2")?.metadata).toEqual({ title: "sess_2" });
});

test("rows of a closed session that come in quick succession share a refresh", async () => {
  const { server, hub, session } = await startTestSyncClient();
  const release = server.holdNext(REFRESH);
  // Twenty rows at 10 ms each take 200 ms, well inside the gap of 1500 ms. The first refresh is
  // held past the end of the gap, so the repeat has to wait for it and then reads row 20. Two
  // requests are enough, even a minute later.
  for (let row = 1; row <= 20; row += 1) {
    server.append(SESSION, agentText(`row ${row}`));
    await hub.update({ t: "new-message", sid: SESSION });
    await advance(10);
  }
  await advance(1500);
  release();
  await advance();
  expect(session()?.lastMessagePreview).toBe("row 20");
  await advance(60_000);
  expect(server.received(REFRESH)).toHaveLength(2);
});
