/*
 * Checks when the binding names this computer's machine and when it must fall back to null. Each
 * test builds a binding over replaceable reads of the local cell and the bootstrap, plus an
 * account snapshot that it can publish anew. Most first wait until the machine "mine" is resolved,
 * so that a later null shows a real change and not a binding that has yet to start. Together they
 * cover refreshes, invalidations, account changes and disposal.
 */
import { createListeners } from "@zanvo/zoda/lib/store";
import { expect, test, vi } from "vitest";
import { createStatusMachineBinding, type StatusMachineOptions } from "./statusMachineBinding";

const authority = { profileId: "p", accountId: "acct", serverUrl: "http://127.0.0.1:1/" };
/**
 * The origin has no trailing slash while the authority's `serverUrl` has one; the two are still
 * expected to match.
 */
const cell = { apiOrigin: "http://127.0.0.1:1", hostInstanceId: "host" };
/**
 * The defaults fit `cell` and `authority`, so a case changes just the part that should be refused.
 */
const bootstrapOf = (machineId: string, hostInstanceId = "host", accountId = "acct") => ({
  authSchema: 3,
  accountId,
  localMachine: { machineId, hostInstanceId },
});
type Snapshot = ReturnType<StatusMachineOptions["getAccountSnapshot"]>;

function createBinding(overrides: Partial<StatusMachineOptions>) {
  let snapshot: Snapshot = { ...authority, state: "ready" };
  const snapshots = createListeners<[Snapshot]>();
  const binding = createStatusMachineBinding({
    authority,
    bootstrapAuthority: authority,
    bootstrap: bootstrapOf("mine"),
    getAccountSnapshot: () => snapshot,
    subscribeAccount: snapshots.subscribe,
    readConfiguredCell: async () => cell,
    readBootstrap: async () => bootstrapOf("mine"),
    ...overrides,
  });
  // The snapshot is replaced before the listeners run, so a listener that calls
  // `getAccountSnapshot` sees the same state that it was handed.
  const publish = (next: Snapshot): void => {
    snapshot = next;
    snapshots.emit(next);
  };
  return { binding, publish };
}

/**
 * The first machine is resolved asynchronously after creation, hence the wait. A test that starts
 * from here knows that "mine" was published.
 */
async function setUp(overrides: Partial<StatusMachineOptions> = {}) {
  const created = createBinding(overrides);
  await vi.waitFor(() => expect(created.binding.getSnapshot()).toBe("mine"));
  return created;
}

// In every case "mine" was valid before the refresh, so a doubtful answer must clear the machine
// and not keep the old one. The overlong id has 257 characters.
test.each([
  ["another host instance", async () => bootstrapOf("mine", "other")],
  ["another account", async () => bootstrapOf("mine", "host", "other")],
  ["a padded id", async () => bootstrapOf(" mine")],
  ["an overlong id", async () => bootstrapOf("m".repeat(257))],
  ["a failed read", () => Promise.reject(new Error("offline"))],
])("a refresh that finds %s publishes no machine", async (_name, readBootstrap) => {
  const { binding } = await setUp({ readBootstrap });
  await binding.refresh();
  expect(binding.getSnapshot()).toBeNull();
});

test("an invalidation of this machine wins over a refresh in flight", async () => {
  const { binding } = await setUp();
  // Invalidating a different machine leaves this one in place.
  binding.invalidate("other");
  expect(binding.getSnapshot()).toBe("mine");
  // Not awaited yet: the refresh would read "mine" again, and the invalidation arrives before it
  // finishes. Its late answer must not bring the machine back.
  const refresh = binding.refresh();
  binding.invalidate("mine");
  await refresh;
  expect(binding.getSnapshot()).toBeNull();
});

test("the machine goes with the ready state and is resolved again from the next bootstrap", async () => {
  const { binding, publish } = await setUp();
  publish({ ...authority, state: "hydrating" });
  expect(binding.getSnapshot()).toBeNull();
  // `readBootstrap` would still answer "mine", so "new" can come only from the bootstrap in this
  // snapshot.
  publish({ ...authority, state: "ready", bootstrap: bootstrapOf("new") });
  await vi.waitFor(() => expect(binding.getSnapshot()).toBe("new"));
  binding.dispose();
  // A refresh after disposal still resolves, but publishes nothing.
  await binding.refresh();
  expect(binding.getSnapshot()).toBeNull();
});

test("the machine goes when another account becomes ready", async () => {
  const { binding, publish } = await setUp();
  // The state is "ready" as before and only the account differs, so the state alone does not keep
  // the machine.
  publish({ ...authority, accountId: "other", state: "ready" });
  expect(binding.getSnapshot()).toBeNull();
});

test("a local cell that is not the account's server names no machine", async () => {
  const readConfiguredCell = vi.fn(async () => cell);
  const { binding } = await setUp({ readConfiguredCell });
  // The first resolution used the matching cell. Now the port is 2 instead of 1, so the local cell
  // is no longer the account's server.
  readConfiguredCell.mockResolvedValue({ ...cell, apiOrigin: "http://127.0.0.1:2" });
  await binding.refresh();
  expect(binding.getSnapshot()).toBeNull();
});

test("a bootstrap that came with another profile is not resolved", () => {
  const readConfiguredCell = vi.fn(async () => cell);
  // Only the profile differs; account and server are the same. The cell is not even read, so the
  // bootstrap is turned down before any lookup starts.
  createBinding({ bootstrapAuthority: { ...authority, profileId: "other" }, readConfiguredCell });
  expect(readConfiguredCell).not.toHaveBeenCalled();
});
