/*
 * Exercises hydration, the machine list and the workspaces group through a whole host whose server
 * answers come from a table of routes. Many cases hold a response open, change or clear the
 * account, and then release it, to show that late results do not reach the wrong account. Tests
 * replace entries of the route table while running, so the moment of a replacement relative to a
 * held request matters.
 */
import { Encryption } from "@zanvo/sync";
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHostWorkspaces } from "@zanvo/zoda/host/hostGroups";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { encodeBase64, encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { bootstrapStandaloneZanvoZodaHost } from "../hostBootstrap";
import { createRoutedHost, heldRoute, IDENTITY } from "../testing/routedHost";
import { createMachineRecordDecryptorFactory } from "./machineRecords";

/**
 * The same bytes encrypt the fixtures and serve as the host's account key, which is why its
 * decryptor can open them.
 */
const ACCOUNT_KEY = new Uint8Array(32).fill(251);
/**
 * Uses name and path instead of title and cwd, and labels that differ only in case and spacing or
 * are empty, so one row covers the normalizer's fallbacks.
 */
const WORKSPACE = {
  id: "w2",
  name: "App",
  path: "/app",
  executionEnvironmentId: "e1",
  labels: [" UI ", "ui", "", null, "api"],
};
/**
 * A payload that hydrates as it stands; the failing cases override a single field of it.
 */
const BOOTSTRAP = {
  authSchema: 3,
  accountId: IDENTITY.accountId,
  machines: [{ id: "m1" }],
  workspaces: [WORKSPACE],
  sessions: [{ id: "s2" }],
};

/** Changes the host's account without clearing its store. */
function signInAsOther(host: StandaloneZanvoZodaHost): void {
  Object.assign(host, { ui: { accountSession: { ...IDENTITY, accountId: "other" } } });
}

test("disposing an old host leaves its successor the default", () => {
  const old = bootstrapStandaloneZanvoZodaHost();
  const { host } = createRoutedHost();
  // The newer host exists before the old one is disposed, so a disposal that cleared the default
  // without looking would fail here.
  old.dispose();
  expect(getDefaultZanvoZodaHost()).toBe(host);
});

describe("hydration", () => {
  test("publishes all three resources in one change", async () => {
    const { host, state } = createRoutedHost();
    // The counts below must start from zero, so the records the routed host begins with are
    // cleared first.
    host.clearAccountData();
    // A set drops repeated states, so the changes made by beginning three loads collapse into one
    // entry. Publishing the resources one by one would add entries such as "1,0,0,false".
    const sizes = new Set<string>();
    host.store.subscribe(() =>
      sizes.add(
        [
          state().machines.size,
          state().workspaces.size,
          state().sessions.size,
          state().isDataReady,
        ].join(),
      ),
    );
    await host.hydrateAccountBootstrap(BOOTSTRAP, IDENTITY.accountId);
    expect([...sizes]).toEqual(["0,0,0,false", "1,1,1,true"]);
    expect(state().workspaces.get("w2")).toMatchObject({
      title: "App",
      cwd: "/app",
      labelsJson: ["ui", "api"],
    });
  });

  // In turn: a version of the wrong type, a payload for another account than the argument, and a
  // payload that agrees with the argument but not with the host's owner.
  test.each([
    [{ authSchema: "3" }, IDENTITY.accountId],
    [{ accountId: "other" }, IDENTITY.accountId],
    [{ accountId: "other" }, "other"],
  ])("refuses %j for account %s before any load begins", async (fields, accountId) => {
    const { host, state } = createRoutedHost();
    const before = state();
    await expect(
      host.hydrateAccountBootstrap({ ...BOOTSTRAP, ...fields }, accountId),
    ).rejects.toThrow("Account bootstrap identity mismatch.");
    // Compares identity, not content: the very same snapshot object means that not even a load was
    // begun.
    expect(state()).toBe(before);
  });

  test("a missing list fails all three loads", async () => {
    const { host, state } = createRoutedHost();
    // Sessions are read last, so machines and workspaces have already been normalized when the
    // error occurs.
    await expect(
      host.hydrateAccountBootstrap({ ...BOOTSTRAP, sessions: undefined }, IDENTITY.accountId),
    ).rejects.toThrow("array at 'sessions'");
    expect(Object.values(state().resourceStates).map(({ status }) => status)).toEqual([
      "error",
      "error",
      "error",
    ]);
    // The machine row was valid, yet it is not published without the sessions.
    expect(state().machines.size).toBe(0);
  });

  test("an account change during the work publishes nothing and fails no load", async () => {
    const { host, state } = createRoutedHost();
    // Not awaited: the call runs up to its first await, so the loads have begun when the account
    // changes on the next line.
    const hydrating = host.hydrateAccountBootstrap(BOOTSTRAP, IDENTITY.accountId);
    signInAsOther(host);
    // Taken after the loads began, so an unchanged snapshot rules out both a publication and a
    // recorded failure.
    const before = state();
    await expect(hydrating).rejects.toThrow("superseded");
    expect(state()).toBe(before);
  });

  test("a clear during the work leaves the store empty", async () => {
    const { host, state } = createRoutedHost();
    const hydrating = host.hydrateAccountBootstrap(BOOTSTRAP, IDENTITY.accountId);
    host.clearAccountData();
    await expect(hydrating).rejects.toThrow("superseded");
    // The status is idle rather than error because the hydration no longer owns the loads that it
    // would mark as failed.
    expect(state()).toMatchObject({
      sessions: new Map(),
      resourceStates: { sessions: { status: "idle" } },
    });
  });
});

describe("machines", () => {
  test("are decrypted, also after the encryption once failed to load, and then listed from the store", async () => {
    const encryption = await Encryption.create(ACCOUNT_KEY);
    const dataKey = new Uint8Array(32).fill(3);
    // The second value decrypts correctly but is an array, not a record, so the machine that
    // carries it must end up without metadata.
    const sealed = await (await encryption.openEncryption(dataKey)).encrypt([
      { host: "box", platform: "linux" },
      [1],
    ]);
    const [metadata, list] = sealed.map(encodeBase64);
    const dataEncryptionKey = encodeBase64(await encryption.encryptEncryptionKey(dataKey));
    // The first machine's daemon state is a plain object and needs no decryption. The second one's
    // is a string that cannot be decoded, which must not spoil the list.
    const machines = [
      { id: "m1", active: true, metadata, daemonState: { port: 7 }, dataEncryptionKey },
      { id: "m2", metadata: list, daemonState: "not base64!", dataEncryptionKey },
    ];
    // Only the first creation fails; the calls after it reach the real implementation.
    const create = vi.fn(Encryption.create).mockRejectedValueOnce(new Error("Offline."));
    const { host, requests, state } = createRoutedHost(
      { "GET /v1/machines": { machines } },
      { syncCrypto: { create }, accountContentKey: encodeBase64Url(ACCOUNT_KEY) },
    );

    await expect(host.machines.listMachines()).rejects.toThrow("Offline.");
    // The failed load is recorded as an error, which does not count as loaded, so the next listing
    // asks the server again.
    expect(state().resourceStates.machines).toMatchObject({ status: "error", error: "Offline." });
    expect(await host.machines.listMachines()).toMatchObject([
      { name: "box", os: "linux", status: "online", daemonPort: 7 },
      { name: "m2", status: "offline" },
    ]);
    await host.machines.listMachines();
    // One request for the failed listing and one for the repeated one. The third listing came from
    // the store.
    expect(requests).toHaveLength(2);
  });

  test("are decrypted with one encryption also while there is no owner", async () => {
    const create = vi.fn(Encryption.create);
    const getDecryptor = createMachineRecordDecryptorFactory({
      syncCrypto: { create },
      getAccountContentKey: async () => ACCOUNT_KEY,
      readCurrentOwnerScope: () => null,
    });
    expect(await getDecryptor()).not.toBeNull();
    await getDecryptor();
    // A null owner must be remembered like any other, or the second call would create another
    // encryption.
    expect(create).toHaveBeenCalledTimes(1);
  });

  test("the next account gets neither the last one's list nor its encryption", async () => {
    const create = vi.fn(Encryption.create);
    // The route answers with a bare array, where the test above wraps the list in an object; both
    // forms are accepted.
    const { host, routes } = createRoutedHost(
      { "GET /v1/machines": [{ id: "first" }] },
      { syncCrypto: { create }, accountContentKey: ACCOUNT_KEY },
    );
    await host.machines.listMachines();
    const late = heldRoute([{ id: "first" }]);
    routes["GET /v1/machines"] = late.route;
    // This refresh belongs to the first account and stays open while the second account lists its
    // machines.
    const refreshing = host.machines.refreshMachines();
    await late.reached;

    // The store still holds the first account's machines, so only the owner comparison can force a
    // new load.
    signInAsOther(host);
    routes["GET /v1/machines"] = [{ id: "second" }];
    // Loads are shared per owner, so this one does not join the refresh that is still held.
    expect(await host.machines.listMachines()).toMatchObject([{ id: "second" }]);
    expect(create).toHaveBeenCalledTimes(2);
    late.release();
    // Resolves although its list is dropped: a load that lost its ownership does not reject.
    await refreshing;
    expect(await host.machines.listMachines()).toMatchObject([{ id: "second" }]);
  });

  test("are listed again although the server has never answered before", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const silent = () => new Promise(() => undefined);
    const { host, routes } = createRoutedHost({ "GET /v1/machines": silent });
    // The expectation is attached before the clock moves, so the rejection already has a handler
    // when it happens.
    const unanswered = expect(host.machines.refreshMachines()).rejects.toThrow("in time");
    // Reaches the time limit of a list load exactly.
    await vi.advanceTimersByTimeAsync(30_000);
    await unanswered;
    routes["GET /v1/machines"] = [{ id: "m1" }];
    // The timed-out load is over, so this call starts its own instead of joining it.
    expect(await host.machines.listMachines()).toMatchObject([{ id: "m1" }]);
  });

  // Covers a successful answer and a server error, since both must leave the cleared store
  // untouched.
  test.each([[{ machines: [{ id: "m1" }] }], [new Response("", { status: 500 })]])(
    "a response that outlives its account is dropped",
    async (response) => {
      const held = heldRoute(response);
      const { host, state } = createRoutedHost({ "GET /v1/machines": held.route });
      const listing = host.machines.listMachines();
      await held.reached;
      host.clearAccountData();
      held.release();
      // The server error does not reject either, because the load had lost its ownership by the
      // time it failed.
      expect(await listing).toEqual([]);
      expect(state().resourceStates.machines.status).toBe("idle");
    },
  );
});

describe("workspaces", () => {
  test("a creation that outlives its account is not stored", async () => {
    const held = heldRoute(WORKSPACE);
    const { host, state, lastBody } = createRoutedHost({ "POST /v1/workspaces": held.route });
    const creating = host.workspaces.createWorkspace({ projectId: "p1", path: "/app" });
    await held.reached;
    host.clearAccountData();
    held.release();
    // The caller still gets its workspace, built from the response because the store has no record
    // of it.
    expect(await creating).toMatchObject({ id: "w2", path: "/app" });
    // Without a name the path serves as the title, and fields the caller left out do not appear in
    // the body.
    expect(lastBody()).toEqual({ title: "/app", cwd: "/app", projectId: "p1" });
    expect(state().workspaces.size).toBe(0);
  });

  test("a workspace leaves the store only when the server deleted it", async () => {
    const { host, state, routes } = createRoutedHost();
    // No route exists for this deletion yet, so the server answers 404 and the record must stay.
    await expect(host.workspaces.deleteWorkspace("w1")).rejects.toMatchObject({ status: 404 });
    expect(state().workspaces.has("w1")).toBe(true);
    routes["DELETE /v1/workspaces/w1"] = {};
    await host.workspaces.deleteWorkspace("w1");
    expect(state().workspaces.has("w1")).toBe(false);
  });

  test("a deletion touches neither another route nor the next account's workspace", async () => {
    const held = heldRoute({});
    const { host, state, lines } = createRoutedHost({ "DELETE /v1/workspaces/w1": held.route });
    // Such an id would change which path is requested, so it is refused before a request is made;
    // the single line counted below belongs to the other deletion.
    await expect(host.workspaces.deleteWorkspace("..")).rejects.toThrow("path is invalid");
    const deleting = host.workspaces.deleteWorkspace("w1");
    await held.reached;
    host.clearAccountData();
    // The next account holds a workspace with the same id, so only the owner check can save it.
    state().applyWorkspaces([{ id: "w1", executionEnvironmentId: "e1" }]);
    held.release();
    await deleting;
    expect(lines()).toHaveLength(1);
    expect(state().workspaces.has("w1")).toBe(true);
  });

  // The last column is the server's list after the write. Applying the older list would drop the
  // created w2, or bring back the deleted w1.
  test.each<[string, (group: ZanvoZodaHostWorkspaces) => Promise<unknown>, string[]]>([
    ["creation", (group) => group.createWorkspace({ projectId: "p1" }), ["w1", "w2"]],
    ["deletion", (group) => group.deleteWorkspace("w1"), []],
  ])("a list that was requested earlier does not undo a %s", async (_name, write, ids) => {
    const stale = heldRoute([{ ...WORKSPACE, id: "w1" }]);
    const { host, state, routes } = createRoutedHost({
      "GET /v1/workspaces": stale.route,
      "POST /v1/workspaces": WORKSPACE,
      "DELETE /v1/workspaces/w1": {},
    });
    const refreshing = host.workspaces.refreshWorkspaces();
    // The list request is now in flight, so the write that follows finishes after it was sent.
    await stale.reached;
    await write(host.workspaces);
    // The route is replaced before the held answer is released, so the repeated read gets the
    // newer list.
    routes["GET /v1/workspaces"] = ids.map((id) => ({ ...WORKSPACE, id }));
    stale.release();
    await refreshing;
    expect([...state().workspaces.keys()]).toEqual(ids);
  });

  test("a local-only host keeps them in its store", async () => {
    const { host, requests } = createRoutedHost({}, { serverPersistence: false });
    await expect(host.workspaces.createWorkspace({ name: "A" })).rejects.toThrow(
      "requires executionEnvironmentId",
    );
    const { id } = await host.workspaces.createWorkspace({
      path: "/a",
      executionEnvironmentId: "e",
      rulesMd: "Be brief",
    });
    // A null path keeps the stored path, whereas a null rules text clears it.
    await host.workspaces.updateWorkspace(id, { name: "A", path: null, rulesMd: null });
    // Index 1, because the routed host's store already holds one workspace.
    expect((await host.workspaces.listWorkspaces())[1]).toMatchObject({
      id,
      name: "A",
      path: "/a",
      rulesMd: null,
    });
    expect(requests).toEqual([]);
  });
});
