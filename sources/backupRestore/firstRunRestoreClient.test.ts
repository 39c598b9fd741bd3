/*
 * Exercises the restore client, the availability check, the stored proof and the paging of storage
 * accounts without a real server. `cell` swaps the global `fetch` for a queue of prepared
 * responses and records what was sent, so tests can compare URLs, headers and bodies in order. The
 * stub is removed after each test. The paging test needs no stub, since it passes in its own page
 * reader.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  firstRunRestoreAvailable,
  firstRunRestoreClient,
  readBackupRestoreOutcome,
} from "./firstRunRestoreClient";
import { backupProofHeaders, setBackupClientProof } from "./localBackupServer";
import { readStorageConnections } from "./storageConnections";

const CELL = "http://127.0.0.1:13040";

/**
 * Hands out the responses in call order. The returned array is filled as requests are made, so it
 * must be inspected after the calls.
 */
function cell(...responses: Response[]): Request[] {
  const requests: Request[] = [];
  vi.stubGlobal("fetch", async (url: string, init: RequestInit) => {
    requests.push(new Request(url, init));
    return responses.shift();
  });
  return requests;
}

afterEach(() => {
  vi.unstubAllGlobals();
});

test("the proof from the authorization accompanies later requests", async () => {
  const requests = cell(
    Response.json({ clientProof: "proof" }),
    Response.json({ operationId: "op" }),
  );
  const client = firstRunRestoreClient(CELL);
  const cloud = { provider: "dropbox", connectionId: "c", repository: "r" } as const;
  await client.authorize("123");
  expect(await client.apply("ignored", "key", "s1", { cloud })).toEqual({ operationId: "op" });
  // The first request has no proof because its reply is what supplies one. Bodies are compared as
  // text, so the order of their keys matters too, and the folder "ignored" must be absent because
  // a remote target was given.
  expect(
    await Promise.all(
      requests.map(async (request) => [
        request.url,
        request.headers.get("X-Zanvo-Backup-Proof"),
        await request.text(),
      ]),
    ),
  ).toEqual([
    [`${CELL}/v1/backups/restore/first-run/authorize`, null, '{"zoda":"123"}'],
    [
      `${CELL}/v1/backups/restore/first-run/apply`,
      "proof",
      JSON.stringify({ cloud, recoveryKey: "key", snapshotId: "s1", confirmed: true }),
    ],
  ]);
});

// The error's `zoda` is taken from the `error` field of the response body.
test("a refusal carries its status and code", async () => {
  cell(Response.json({ error: "locked" }, { status: 403 }));
  await expect(firstRunRestoreClient(CELL).list("/b", "key")).rejects.toMatchObject({
    status: 403,
    zoda: "locked",
  });
});

test("nothing is sent to a server that is not local, or for an id that leaves its path", async () => {
  const requests = cell();
  // The first address is loopback but not on the list of accepted hosts; the second merely starts
  // with "localhost".
  for (const serverUrl of ["http://127.0.0.2:13040", "https://localhost.example"]) {
    const client = firstRunRestoreClient(serverUrl);
    await expect(client.list("/b", "key")).rejects.toThrow("Restore requires a local Cell.");
    await expect(client.outcome("op")).rejects.toThrow("Restore requires a local Cell.");
  }
  expect(await firstRunRestoreAvailable("http://app.localhost")).toBe(false);
  // The server is acceptable here, so the rejection comes from the ID: as a path segment, ".."
  // would climb out of the path.
  await expect(readBackupRestoreOutcome(CELL, "..")).rejects.toThrow(
    "The request path is invalid.",
  );
  expect(requests).toEqual([]);
});

// A 204 has no body to parse and still counts. A 200 needs valid JSON, and a 404 fails whatever
// its body holds.
test.each([
  [204, null, true],
  [200, "{}", true],
  [200, "<html>", false],
  [404, "{}", false],
])("status %i with the body %s offers a restore: %s", async (status, body, offered) => {
  cell(new Response(body, { status }));
  expect(await firstRunRestoreAvailable(CELL)).toBe(offered);
});

test("a stored proof belongs to one local server and account", async () => {
  // The proof is stored under a URL with a path and found under the bare origin. A different
  // account or port finds nothing.
  const scope = { serverUrl: `${CELL}/path`, accountId: "a" };
  const proof = "p".repeat(43);
  await expect(setBackupClientProof(scope, "short")).rejects.toThrow("authorization is invalid");
  await expect(
    setBackupClientProof({ ...scope, serverUrl: "https://far.example" }, proof),
  ).rejects.toThrow("authorization is invalid");
  await setBackupClientProof(scope, proof);
  expect(await backupProofHeaders({ ...scope, serverUrl: CELL })).toEqual({
    "X-Zanvo-Backup-Proof": proof,
  });
  expect(await backupProofHeaders({ ...scope, accountId: "b" })).toBeUndefined();
  expect(
    await backupProofHeaders({ ...scope, serverUrl: "http://127.0.0.1:8080" }),
  ).toBeUndefined();
});

test("the inventory keeps cloud storage accounts and stops at a repeated cursor", async () => {
  const dropbox = { id: "1", provider: "dropbox", kind: "oauth2" };
  const connections = [dropbox, { ...dropbox, kind: "token" }, { ...dropbox, provider: "jira" }];
  // Two pages of the same three records yield the OAuth record twice: the other two are filtered
  // out, but duplicates are not merged.
  expect(
    await readStorageConnections(async (cursor) => ({
      connections,
      nextCursor: cursor ? null : "a",
    })),
  ).toEqual([dropbox, dropbox]);
  // The cursors run "a", "b", "a", so the third reply is the one that repeats.
  await expect(
    readStorageConnections(async (cursor) => ({
      connections,
      nextCursor: cursor === "a" ? "b" : "a",
    })),
  ).rejects.toThrow("repeated its cursor");
});
