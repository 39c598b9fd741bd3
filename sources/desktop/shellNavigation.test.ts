/*
 * Checks how windows subscribe to navigation requests, using a test shell that delivers events to
 * a labelled window and counts the listeners. The main window only listens, while the manager also
 * signals that it is ready, and the shell records those signals in `received`. Each subscription
 * resolves to a function that removes its listeners, and an abort signal silences it before that.
 * The last two tests make the recording throw, to imitate a signal that cannot be sent.
 */
import { setImmediate as flushPromises } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import {
  zanvoNativeSubscribeMainNavigation,
  zanvoNativeSubscribeManagerNavigation,
} from "./shellNavigation";
import { installTestShell, removeTestShell } from "./testing/testShell";

afterEach(removeTestShell);

const account = { accountId: "a", serverUrl: "https://s" };
const ready = "zanvo-manager-navigation-ready";

test("only the main window receives main navigation requests", async () => {
  const manager = installTestShell({}, "manager");
  // In the wrong window the subscription still resolves to a function that can be called, so
  // callers need no special case.
  const idle = await zanvoNativeSubscribeMainNavigation(() => undefined);
  expect(manager.listeners()).toBe(0);
  idle();

  const shell = installTestShell({}, "main");
  const notifications: unknown[] = [];
  const cancel = new AbortController();
  const end = await zanvoNativeSubscribeMainNavigation(
    (to) => notifications.push(to),
    cancel.signal,
  );
  const request = { ...account, path: "/flow" };
  shell.send("zanvo-main-navigation", { ...request, more: 1 }, "main");
  shell.send("zanvo-main-navigation", account, "main");
  shell.send("zanvo-main-navigation", request, "other");
  // Only the first event got through, and without its extra field. The second lacks a path and the
  // third was addressed to another window.
  expect(notifications).toEqual([request]);

  // After the abort no request is passed on, even though `end` has not been called yet.
  cancel.abort();
  shell.send("zanvo-main-navigation", request, "main");
  expect(notifications).toHaveLength(1);
  end();
  expect(shell.listeners()).toBe(0);
});

test("the manager signals readiness once it is listening, and again on each request", async () => {
  const shell = installTestShell({}, "manager");
  const notifications: unknown[] = [];
  const cancel = new AbortController();
  const end = await zanvoNativeSubscribeManagerNavigation(
    (target) => notifications.push(target),
    cancel.signal,
  );
  // One listener takes the targets, the other the requests to signal readiness again.
  expect(shell.listeners()).toBe(2);
  expect(shell.received).toEqual([ready]);
  shell.send("zanvo-manager-navigation-pending", undefined, "manager");
  await vi.waitFor(() => expect(shell.received).toEqual([ready, ready]));

  const access = { section: "access" };
  const send = (payload: unknown) => shell.send("zanvo-manager-navigation", payload, "manager");
  // A target of null is a valid request without a destination and is passed on, unlike the payload
  // further down that has no target at all.
  send({ target: null });
  // Unknown fields of the target are kept, while a view of null is treated as no view.
  send({ target: { ...account, from: "tray", destination: { ...access, view: null } } });
  send({ target: { ...account, destination: { section: "system", view: "logs" } } });
  expect(notifications).toEqual([
    null,
    { ...account, from: "tray", destination: access },
    { ...account, destination: { section: "system", view: "logs" } },
  ]);
  send({});
  send({ target: { ...account, destination: { section: "other" } } });
  send({ target: { ...account, destination: { ...access, view: 1 } } });
  expect(notifications).toHaveLength(3);

  cancel.abort();
  send({ target: null });
  shell.send("zanvo-manager-navigation-pending", undefined, "manager");
  // Signals are sent asynchronously. Without this pause the count below would be checked before a
  // wrongly sent one could show up.
  await flushPromises();
  expect(notifications).toHaveLength(3);
  expect(shell.received).toHaveLength(2);
  end();
  expect(shell.listeners()).toBe(0);
});

test("a repeated readiness signal that fails is logged, and the listeners stay", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const shell = installTestShell({}, "manager");
  await zanvoNativeSubscribeManagerNavigation(() => undefined);
  // Replaced only after subscribing, so the first signal succeeds and just the repeated one fails.
  shell.received.push = () => {
    throw new Error("closed");
  };
  shell.send("zanvo-manager-navigation-pending", undefined, "manager");
  await vi.waitFor(() =>
    expect(warn).toHaveBeenCalledWith("[Zanvo Manager] could not receive navigation:", "closed"),
  );
  expect(shell.listeners()).toBe(2);
  warn.mockRestore();
});

test("a manager that fails to signal readiness removes its listeners", async () => {
  const shell = installTestShell({}, "manager");
  // Replaced before subscribing, so the very first signal fails.
  shell.received.push = () => {
    throw new Error("closed");
  };
  await expect(zanvoNativeSubscribeManagerNavigation(() => undefined)).rejects.toThrow("closed");
  // The rejected caller never receives a function to end the subscription, so the subscription has
  // to remove both listeners itself.
  expect(shell.listeners()).toBe(0);
});
