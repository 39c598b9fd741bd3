/** Devices on which accounts have been created already. */
import { vi } from "vitest";
import { transitionAccount } from "../accountTransitions";
import type { GateOptions } from "../gateTypes";
import { testDevice } from "./testDevice";

/**
 * With `as const` the protection keeps its literal type, so this can be passed as form values.
 */
export const PIN = { protection: "pin", pin: "4071" } as const;

/**
 * The form is spread over the account name in createAccount, so a test can choose a protection or
 * even another name.
 */
export async function withAda(form = {}, options: Partial<GateOptions> = {}) {
  const device = await testDevice();
  const window = await device.openWindow(options);
  await window.createAccount("Ada", form);
  return { device, window };
}

/** Bob is open; Ada is stored beside him. */
export async function withAdaAndBob(options: Partial<GateOptions> = {}) {
  const { device, window } = await withAda({}, options);
  await transitionAccount(window.session, { kind: "view", view: "add-account" });
  await window.reaches("add-account");
  await window.createAccount("Bob");
  // The arrays are emptied in place, so references a test already holds stay valid and show what
  // happens after Bob's creation.
  window.runtimeLog.length = 0;
  window.events.length = 0;
  return { device, window };
}

export function installStorage(name: "localStorage" | "sessionStorage"): void {
  const items = new Map<string, string>();
  vi.stubGlobal(name, {
    // A Map gives undefined for a missing key where web storage gives null; a stored empty string
    // is still returned as it is.
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => items.set(key, value),
    removeItem: (key: string) => items.delete(key),
  });
}
