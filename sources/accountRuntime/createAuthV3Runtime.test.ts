/*
 * Runs whole account runtimes against one test platform that all tests share, and checks what they
 * set up, what they undo and what they leave to a successor. `open` builds a runtime from a test
 * account with a stub agent and registers it, so that `afterEach` disposes it and removes the test
 * shell. Tests that need a desktop install the shell before they call `open`, and then read its
 * recorded commands. Since the default host, the project lists and the platform's request log
 * outlive a single runtime, assertions look at those as well as at the runtime itself.
 */
import { decryptBox } from "@zanvo/sync";
import type { AccountAuthority } from "@zanvo/zoda/accountAgent/workerProtocol";
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { serverProjectStore } from "@zanvo/zoda/hooks/serverProjects/projectStores";
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { decodeBase64, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { attachAccountNotifications } from "@zanvo/zoda/notifications/delivery/accountNotifications";
import { getNotificationCenterSnapshot } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { deliverSessionNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { exchangeKeyPair } from "@zanvo/zoda/platform/crypto";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import {
  startTestPlatform,
  type TestAccount,
  type TestPlatform,
} from "../../dev/platform/testing/testPlatform";
import { createAuthV3Runtime } from "./createAuthV3Runtime";
import type { AuthV3Runtime } from "./runtimeTypes";

let platform: TestPlatform;
/**
 * Holds only runtimes that opened. A refused opening never gets here, so it has to clean up after
 * itself.
 */
const opened: AuthV3Runtime[] = [];

beforeAll(async () => {
  platform = await startTestPlatform();
});
afterEach(() => {
  // `splice(0)` empties the list for the next test. Runtimes that a test has disposed already are
  // disposed again here, so `dispose` must bear a second call.
  for (const runtime of opened.splice(0)) runtime.dispose();
  removeTestShell();
});
afterAll(() => platform.close());

/**
 * What a test varies in an opening. The keys of `bootstrap` replace those of the account's own
 * bootstrap one by one, and the rest stays.
 */
interface Changes {
  readonly bootstrap?: object;
  readonly serverUrl?: string;
  readonly accountContentKey?: string;
}

/** Whatever `serverUrl` says, the requests reach the test platform. */
async function open(account: TestAccount, changes: Changes = {}): Promise<AuthV3Runtime> {
  const { serverUrl = account.serverUrl, accountContentKey = encodeBase64(account.contentKey) } =
    changes;
  const authority = { profileId: "profile", accountId: account.accountId, serverUrl };
  const bootstrap = { ...account.bootstrap(), ...changes.bootstrap };
  const send = async (bound: AccountAuthority, target: RequestInfo | URL, init?: RequestInit) => {
    expect(bound).toEqual(authority);
    return account.fetch(String(target).replace(serverUrl, ""), init);
  };
  const runtime = await createAuthV3Runtime({
    agent: {
      authorizedFetchForAuthority: send,
      authorizedFetchForIdentity: (bound, _identity, path, init) => send(bound, path, init),
      getSnapshot: () => ({
        ...authority,
        state: "ready",
        accountName: "Ada",
        bootstrap,
        error: null,
      }),
      subscribe: () => () => undefined,
    },
    material: {
      ...authority,
      serverIdentity: "server",
      accountName: "Ada",
      accountContentKey,
      signingSeed: "",
      signingPublicKey: "",
      protection: "device",
    },
    bootstrap,
    bootstrapAuthority: authority,
    onLock: vi.fn(),
    onOpenAccountMenu: vi.fn(),
    onLockAccount: vi.fn(),
    onSignOutAccount: vi.fn(),
  });
  opened.push(runtime);
  return runtime;
}

/**
 * The request log spans all tests in the file, so it is narrowed to one account.
 */
const pairingRequests = ({ accountId }: TestAccount) =>
  platform.requests.filter(
    (request) => request.accountId === accountId && request.path.includes("machine-pairing"),
  );

test("an open account has its data, and disposing leaves nothing of it", async () => {
  const account = await platform.createAccount();
  const { host, dispose } = await open(account);
  const recipient = exchangeKeyPair();
  const seal = async (key = recipient.publicKey) =>
    host.auth.sealAccountContentKey?.(encodeBase64(key));
  // These are the live bytes, not a copy. That is why the same array can show the wipe after
  // `dispose`.
  const contentKey = await host.auth.getAccountContentKey?.();
  expect(getOptionalDefaultZanvoZodaHost()).toBe(host);
  expect(host.store?.getSnapshot()).toMatchObject({ isDataReady: true, workspaces: { size: 1 } });
  const sealed = decodeBase64((await seal()) ?? "") ?? new Uint8Array();
  expect(decryptBox(sealed, recipient.privateKey)).toEqual(account.contentKey);
  // One byte short of the 32 that a recipient key needs.
  await expect(seal(new Uint8Array(31))).rejects.toThrow("invalid key-exchange key");

  dispose();
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
  expect(host.store?.getSnapshot().workspaces.size).toBe(0);
  expect(serverProjectStore("all").getSnapshot().projects).toEqual([]);
  // Thirty-two zeros: the array fetched before the disposal was wiped in place.
  expect(contentKey).toEqual(new Uint8Array(32));
  await expect(seal()).rejects.toThrow("The account is locked.");
  await expect(host.auth.getAccountContentKey?.()).rejects.toThrow("The account is locked.");
});

test("a notification that arrives before the app has mounted keeps its toast", async () => {
  const { host } = await open(await platform.createAccount());
  // Delivered before `attachAccountNotifications` runs, so the toast has to be kept until then.
  await deliverSessionNotificationEvent("abc", { id: "early", category: "session.completed" });
  onTestFinished(attachAccountNotifications(host));
  expect(getNotificationCenterSnapshot().notifications).toMatchObject([{ id: "early" }]);
});

// The first three rows fail in `validateBootstrap` and the fourth when the content key is opened.
// The last passes `validateBootstrap`, which asks only that `projects` is an array, so it is
// refused later, when there is more to undo.
test.each<[Changes, string]>([
  [{ bootstrap: { authSchema: 2 } }, "invalid or cross-account bootstrap"],
  [{ bootstrap: { accountId: "other" } }, "invalid or cross-account bootstrap"],
  [{ bootstrap: { projects: null } }, "invalid or cross-account bootstrap"],
  [{ accountContentKey: encodeBase64(new Uint8Array(31)) }, "content key is invalid"],
  [{ bootstrap: { projects: [1] } }, "Project list entry"],
])("a refused opening leaves no host behind (%#)", async (changes, message) => {
  await expect(open(await platform.createAccount(), changes)).rejects.toThrow(message);
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
});

test("the content key goes to the local machine, but never to one that a remote server names", async () => {
  const [remote, local] = await Promise.all([
    platform.createAccount({ enrolled: false }),
    platform.createAccount({ enrolled: false }),
  ]);
  // The address only makes the server look remote. Its requests still reach the platform, so a
  // pairing attempt would show up in the log.
  const first = await open(remote, { serverUrl: "https://remote.invalid" });
  await first.host.machines?.refreshMachines?.();
  first.dispose();
  await open(local);
  // Pairing runs in the background, hence the wait of up to five seconds. Seeing the local
  // approval first proves that the log does catch pairing, which gives the empty remote list its
  // meaning.
  await vi.waitFor(() => expect(pairingRequests(local).at(-1)?.path).toMatch(/approve$/), 5000);
  expect(pairingRequests(remote)).toEqual([]);
});

test("an overtaken runtime leaves its successor's host, projects and shell binding alone", async () => {
  const shell = installTestShell({
    get_host_platform: "linux",
    list_pending_product_install_receipt_ids: [],
  });
  // Counts how often the shell was told to forget its account.
  const clears = () => shell.commands.filter(([name]) => name === "clear_desktop_account").length;
  const older = await open(await platform.createAccount());
  const newer = await open(await platform.createAccount());
  // Disposed after `newer` has taken over, so neither this nor the revocation below may touch the
  // shared state.
  older.dispose();
  await older.revokeWorkflowCreatorActivations();
  expect(getOptionalDefaultZanvoZodaHost()).toBe(newer.host);
  expect(serverProjectStore("all").getSnapshot().projects).toHaveLength(1);
  expect(clears()).toBe(0);
  // Two overlapping calls must end in a single clear command.
  await Promise.all([
    newer.revokeWorkflowCreatorActivations(),
    newer.revokeWorkflowCreatorActivations(),
  ]);
  expect(clears()).toBe(1);
});

test("the revocation before a lock ends the designer's sessions, and disposing stops the receipts", async () => {
  // Keeps the shell's list of receipts pending until after the disposal.
  const pendingIds = deferred<string[]>();
  installTestShell({ list_pending_product_install_receipt_ids: () => pendingIds.promise });
  const account = await platform.createAccount();
  const fetch = vi.spyOn(account, "fetch");
  const runtime = await open(account);
  await runtime.revokeWorkflowCreatorActivations();
  await expect(runtime.host.ui?.workflowSession?.acquire()).rejects.toThrow(
    "The account is locked.",
  );

  runtime.dispose();
  pendingIds.resolve(["pir_00000000000000aa"]);
  // The runtime's fetch still works after `dispose`, so a missing receipt request is not due to a
  // dead connection. Awaiting it also gives the resolved list time to be handled.
  expect((await runtime.authorizedFetch("/v3/bootstrap")).status).toBe(200);
  expect(fetch.mock.calls.join()).not.toContain("receipts");
});

test("a failed shell binding undoes the whole runtime", async () => {
  // The binding fails once the opening is under way, so the default host must be withdrawn again.
  installTestShell({ bind_desktop_account: () => Promise.reject(new Error("No shell.")) });
  await expect(open(await platform.createAccount())).rejects.toThrow("No shell.");
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
});

test("a secondary window follows its own machine, but does not bind the shell", async () => {
  const account = await platform.createAccount();
  // The cell and the bootstrap's `localMachine` share the `hostInstanceId` "host", which ties this
  // window to the machine "mine".
  const cell = { apiOrigin: account.serverUrl, hostInstanceId: "host" };
  const shell = installTestShell({ get_configured_local_cell_identity: cell }, "manager");
  const localMachine = { machineId: "mine", hostInstanceId: "host" };
  const { host } = await open(account, { bootstrap: { localMachine } });
  const machineId = () => host.ui?.accountSession?.statusMachine?.getSnapshot();
  await vi.waitFor(() => expect(machineId()).toBe("mine"));
  const removal = { topic: "entities", entityType: "machine", entityId: "mine", reason: "removed" };
  // A removal that names another account is ignored, while the one below, which names none,
  // applies.
  emitControlInvalidation({ ...removal, accountId: "other" });
  expect(machineId()).toBe("mine");
  emitControlInvalidation(removal);
  expect(machineId()).toBeNull();
  expect(shell.commands.map(([name]) => name)).not.toContain("bind_desktop_account");
});

test("a lock waits at most 2800 ms for the revocations", async () => {
  installTestShell({
    list_pending_product_install_receipt_ids: [],
    // Never settles, so only the time limit can end the wait.
    clear_desktop_account: () => new Promise(() => undefined),
  });
  const runtime = await open(await platform.createAccount());
  // Faked only after the opening, which needs real time, and before the revocation starts its
  // timer.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const done = vi.fn();
  void runtime.revokeWorkflowCreatorActivations().then(done);
  // 2799 ms is still too early, and one more makes 2800.
  await vi.advanceTimersByTimeAsync(2799);
  expect(done).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(done).toHaveBeenCalledOnce();
});

test("only the desktop shell opens and reveals a workspace's files", async () => {
  const account = await platform.createAccount();
  // No shell is installed yet, so the host offers neither file action. The second runtime opens
  // after the installation and has both.
  expect((await open(account)).host.fileReferences).toEqual({ localMachineId: null });
  const shell = installTestShell({}, "manager");
  const { fileReferences } = (await open(account)).host;
  const file = { path: "a.txt", workspaceRoot: "/work" };
  await fileReferences?.openWorkspaceFile?.(file);
  await fileReferences?.revealWorkspaceFile?.(file);
  // The shell records other commands too, so only those with this suffix are compared, in call
  // order.
  expect(shell.commands.filter(([name]) => name.endsWith("_workspace_file"))).toEqual([
    ["open_workspace_file", file],
    ["reveal_workspace_file", file],
  ]);
});
