/*
 * Renders the action buttons against a routed test host and checks what they show and which
 * requests they send. Most tests start from one installed extension with two actions, wait for its
 * buttons, and then change the host's routes or emit an event. Because the routes can be replaced
 * while a test runs, the same button can fail first and succeed later. The last test reads the
 * same state through the query hooks instead.
 */
import { act, fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import { createRoutedHost, heldRoute, IDENTITY } from "@zanvo/zoda/codeHost/testing/routedHost";
import { dispatchPageEvent, onPageEvent } from "@zanvo/zoda/platform/browser/page";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  loadExtensionState,
  useExtensionCapability,
  useExtensionInstalled,
} from "../state/extensionStore";
import { extensionRoutes, installedItem, provided, stateWith } from "../testing/extensionFixtures";
import { ExtensionActionPlacement } from "./extensionActionPlacement";

const STATE_EVENT = "zanvo-code:extensions:platform-state";
/**
 * Until a test sets a route under this key, pressing Retry fails, which the first test relies on.
 */
const INVOKE = "POST /api/extensions/actions/retry/invoke";
/**
 * Both actions name both placements, but "suite.entity.actions" is only planned, so just the first
 * one shows buttons.
 */
const placements = ["zoda.notifications", "suite.entity.actions"];
const EXTENSION = installedItem("ci", {
  provides: ["retry", "open"].map((id) => provided("action", id, { placements })),
});

const labels = () => screen.queryAllByRole("button").map((button) => button.textContent);

/**
 * Waits until the state has loaded and the buttons are there. `findByRole` also fails on more than
 * one match, so this proves that the planned placement renders no group.
 */
async function renderPlacement() {
  const server = createRoutedHost(extensionRoutes(EXTENSION));
  render(
    placements.map((id) => (
      <ExtensionActionPlacement key={id} placement={id} sessionId="s1" eventId="n1" />
    )),
  );
  await screen.findByRole("group", { name: "Extension actions" });
  return server;
}

beforeEach(() => {
  // With the previous test's host gone, a read drops its state.
  expect(loadExtensionState().loaded).toBe(false);
});

test("one action runs at a time, and a failure shows until the next press", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { routes, lines, lastBody } = await renderPlacement();
  expect(labels()).toEqual(["Open", "Retry"]);
  fireEvent.click(screen.getByText("Retry"));
  expect((await screen.findByRole("alert")).textContent).toBe("Extension action failed.");

  // The held response keeps the second Retry running while Open is pressed.
  const held = heldRoute({});
  routes[INVOKE] = held.route;
  fireEvent.click(screen.getByText("Retry"));
  fireEvent.click(screen.getByText("Open"));
  expect(screen.queryByRole("alert")).toBeNull();
  held.release();
  await waitFor(() =>
    expect(screen.getByTestId("extension-action-ci-open").getAttribute("aria-disabled")).not.toBe(
      "true",
    ),
  );
  // The first two requests precede any press and are skipped. What remains is the failed Retry and
  // the held one; the press on Open sent nothing.
  expect(lines().slice(2)).toEqual([INVOKE, INVOKE]);
  expect(lastBody()).toEqual({
    packageId: "ci",
    providesId: "retry",
    payload: { eventId: "n1" },
    sessionId: "s1",
  });
});

test("presses that arrive before the next render invoke one action", async () => {
  const { routes, lines } = await renderPlacement();
  routes[INVOKE] = {};
  const retry = screen.getByTestId("extension-action-ci-retry");
  // Both clicks happen inside one `act`, so the button is not yet disabled at the second. Only the
  // `isRunning` ref can stop it.
  act(() => {
    retry.click();
    retry.click();
  });
  await waitFor(() => expect(retry.getAttribute("aria-disabled")).not.toBe("true"));
  expect(lines().slice(2)).toEqual([INVOKE]);
});

test("the buttons go when the extension is removed, and the new state is broadcast", async () => {
  const { routes } = await renderPlacement();
  const broadcast = vi.fn();
  onTestFinished(onPageEvent(STATE_EVENT, broadcast));
  // Overwrites the routes in place with those of a host without the extension, so the reload after
  // the invalidation finds it gone.
  Object.assign(routes, extensionRoutes());
  emitControlInvalidation({ topic: "extensions" });
  await waitFor(() => expect(labels()).toEqual([]));
  expect(broadcast.mock.calls).toEqual([[loadExtensionState()]]);
});

test("the buttons go at once when the account changes", async () => {
  await renderPlacement();
  // These responses are never released, so the buttons can disappear only because of the account
  // change, not because a new, empty state arrived.
  const neverResponds = {
    "GET /v1/extensions/catalog": heldRoute({}).route,
    "GET /v1/extensions/installed": heldRoute({}).route,
  };
  act(
    () =>
      void createRoutedHost(neverResponds, {
        ui: { accountSession: { ...IDENTITY, accountId: "acct_2" } },
      }),
  );
  expect(labels()).toEqual([]);
});

test("a broadcast of this version is rendered, but not stored", async () => {
  await renderPlacement();
  // Version 2 is ignored, so both buttons stay; the same state in its own version then removes
  // them.
  act(() => dispatchPageEvent(STATE_EVENT, { ...stateWith(), version: 2 }));
  expect(labels()).toHaveLength(2);
  act(() => dispatchPageEvent(STATE_EVENT, stateWith()));
  expect(labels()).toEqual([]);
  // The store still holds the extension, so the broadcast reached only the view.
  expect(loadExtensionState().catalog).toHaveLength(1);
});

test("the query hooks load the state and answer from it", async () => {
  createRoutedHost(extensionRoutes(installedItem("ci", { capabilities: ["ci.read"] })));
  const { result } = renderHook(() => [
    useExtensionInstalled("ci"),
    useExtensionCapability("ci.read"),
    useExtensionCapability("ci.write"),
  ]);
  // Before the state has loaded, the hooks answer false, so false does not yet mean "not
  // installed".
  expect(result.current).toEqual([false, false, false]);
  await waitFor(() => expect(result.current).toEqual([true, true, false]));
});
