/*
 * Checks that the installation's id survives restarts and storage errors, using an in-memory store
 * whose reads and writes can be made to fail. Each test loads the module afresh through startApp,
 * while the stored items outlive a reload, which separates what is persisted from what only the
 * running process remembers.
 */
import { beforeEach, expect, it, vi } from "vitest";

const KEY = "zanvo.standalone.installId.v1";

/**
 * Vitest moves vi.mock above the imports, so the state that its factory uses has to be hoisted as
 * well.
 */
const device = vi.hoisted(() => ({
  items: new Map<string, string>(),
  readable: true,
  writable: true,
}));

vi.mock("@zanvo/zoda/platform/secureStore", () => ({
  openSecureStore: () => ({
    get: async (key: string) => {
      if (!device.readable) throw new Error("The device is locked.");
      return device.items.get(key) ?? null;
    },
    set: async (key: string, value: string) => {
      if (!device.writable) throw new Error("The device is full.");
      device.items.set(key, value);
    },
  }),
}));

beforeEach(() => {
  device.items.clear();
  device.readable = true;
  device.writable = true;
});

/** Simulates an app restart by reloading the module. */
async function startApp(): Promise<typeof import("./installId")> {
  // The module remembers its id in a variable. Without the reset, a second import would return the
  // same instance, and the ids would match even if nothing had been stored.
  vi.resetModules();
  return import("./installId");
}

it("creates an id once and keeps it across restarts", async () => {
  const id = await (await startApp()).getStandaloneInstallId();
  expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(await (await startApp()).getStandaloneInstallId()).toBe(id);

  device.items.set(KEY, " kept ");
  expect(await (await startApp()).getStandaloneInstallId()).toBe("kept");
});

it("does not overwrite an id that it failed to read", async () => {
  device.items.set(KEY, "kept");
  device.readable = false;
  const { getStandaloneInstallId } = await startApp();
  const standIn = await getStandaloneInstallId();
  expect(await getStandaloneInstallId()).toBe(standIn);
  device.readable = true;
  expect(await getStandaloneInstallId()).toBe("kept");
});

it("keeps an id that it failed to write, and stores it on a later call", async () => {
  device.writable = false;
  const { getStandaloneInstallId } = await startApp();
  const id = await getStandaloneInstallId();
  device.writable = true;
  expect(await getStandaloneInstallId()).toBe(id);
  expect(device.items.get(KEY)).toBe(id);
});

it("offers a store for other ids that hides its failures", async () => {
  const { getItem, setItem } = (await startApp()).getStandaloneDeviceIdStore();
  await setItem("device", "first");
  device.writable = false;
  await setItem("device", "second");
  expect(await getItem("device")).toBe("first");
  device.readable = false;
  expect(await getItem("device")).toBeNull();
});
