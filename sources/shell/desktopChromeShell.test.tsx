/*
 * Renders the shell and its title bar in a simulated desktop window and checks which parts appear.
 * A test that needs the desktop calls `enterDesktopShell` before rendering; without that call the
 * same components run as an ordinary page. `Registrant` plays a page that registers a mode, a
 * status and a navigation element. The last two tests leave out the shell and work directly on the
 * title bar and on the title store.
 */
import { act, fireEvent, render, renderHook, screen, waitFor } from "@testing-library/react";
import { installTestShell, type TestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { router } from "@zanvo/zoda/platform/router";
import type { ReactNode } from "react";
import { Text } from "react-native";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  type DesktopChromeMode,
  useDesktopChromeExtensionStatus,
  useDesktopChromeManager,
  useDesktopChromeMode,
  useDesktopChromeNavigation,
} from "./chromeRegistrations";
import { DesktopChromeShell } from "./desktopChromeShell";
import { DesktopTitleBar } from "./titleBar/desktopTitleBar";
import {
  clearDesktopTitle,
  getDesktopTitle,
  setDesktopTitle,
  subscribeDesktopTitle,
} from "./titleBar/desktopTitleStore";
import { TitleBarControl } from "./titleBar/titleBarControls";

/**
 * Kept from the start, because `enterDesktopShell` has to put this object back as the global
 * `window`.
 */
const page = window;

/** Moves the test shell's globals onto the real test page. */
function enterDesktopShell(answers: Record<string, unknown> = {}, label?: string): TestShell {
  const shell = installTestShell(answers, label);
  // Copies the properties of whatever `window` is after the installation. They are then merged
  // into the real page, so that rendering still has a working DOM and the code under test finds
  // the shell's globals.
  const markers = { ...window };
  Object.assign(globalThis, { window: Object.assign(page, markers) });
  return shell;
}

afterEach(() => {
  // All tests share this page object, so the marker would otherwise still be there in the next
  // one.
  Reflect.deleteProperty(page, "__TAURI_INTERNALS__");
  act(() => router.replace("/"));
});

const status = <Text>Syncing</Text>;
/**
 * Gives null for a missing button where a `getBy` query would throw, so absence can be tested.
 */
const button = (name: string) => screen.queryByRole("button", { name });

function Registrant({
  mode = null,
  navigation,
}: {
  readonly mode?: DesktopChromeMode | null;
  readonly navigation?: ReactNode;
}): null {
  useDesktopChromeMode(mode);
  // Offers the status only in full mode; with one full registrant at most, "Syncing" is never
  // found twice.
  useDesktopChromeExtensionStatus(status, mode === "full");
  useDesktopChromeNavigation(navigation);
  return null;
}

test("outside the desktop shell there is no chrome, and the manager opens as a page", () => {
  // The shell is the wrapper here, so the hook reads the manager that it provides. No desktop is
  // installed, which sends `open` to the router.
  const { result } = renderHook(useDesktopChromeManager, { wrapper: DesktopChromeShell });
  expect(button("Close")).toBeNull();
  act(() => result.current?.open());
  expect(router.getSnapshot()).toBe("/desktop");
});

test("the most restrictive registered mode decides how much chrome there is", () => {
  enterDesktopShell();
  // The mode is the key, so a rerender with fewer modes unmounts just the components left out and
  // thereby withdraws their registrations.
  const shell = (...modes: DesktopChromeMode[]) => (
    <DesktopChromeShell>
      {modes.map((mode) => (
        <Registrant key={mode} mode={mode} />
      ))}
    </DesktopChromeShell>
  );
  // A pair: whether there is a title bar, judged by its Close button, and whether the status is
  // shown.
  const shown = () => [button("Close") !== null, screen.queryByText("Syncing") !== null];
  const { rerender } = render(shell("full", "minimal", "hidden"));
  expect(shown()).toEqual([false, false]);
  rerender(shell("full", "minimal"));
  expect(shown()).toEqual([true, false]);
  rerender(shell("full"));
  expect(shown()).toEqual([true, true]);
});

test("a component that leaves does not clear the navigation of another", () => {
  enterDesktopShell();
  const second = <Registrant navigation={status} />;
  const { rerender } = render(
    <DesktopChromeShell>
      <Registrant navigation={<Text>Old</Text>} />
      {second}
    </DesktopChromeShell>,
  );
  // The null keeps the first position occupied. Without it React would match `second` with the
  // first component and unmount the other, and the case would not be tested.
  rerender(
    <DesktopChromeShell>
      {null}
      {second}
    </DesktopChromeShell>,
  );
  expect(screen.getByTestId("shared-shell-titlebar-navigation").textContent).toBe("Syncing");
});

test("the manager route shows the brand, and live sessions have no title bar", async () => {
  enterDesktopShell();
  // The query must not stop the path from counting as the manager route.
  router.replace("/desktop?tab=1");
  const { unmount } = render(<DesktopChromeShell />);
  expect(screen.getByText("Zanvo Manager")).toBeDefined();
  act(() => router.replace("/live-sessions/1"));
  expect(button("Close")).toBeNull();
  unmount();

  // Leaves the live sessions route, so that only the window's label can hide the title bar in the
  // second half.
  router.replace("/");
  enterDesktopShell({}, "live-sessions");
  render(<DesktopChromeShell />);
  // The label is loaded after the first render, so the title bar may be there for a moment.
  await waitFor(() => expect(button("Close")).toBeNull());
});

test("the window controls follow the window and stay usable under an overlay", async () => {
  // The window starts maximized, and the toggle answers false, meaning no longer maximized. The
  // button therefore changes from "Restore down" to "Maximize".
  const shell = enterDesktopShell({
    get_window_state: { maximized: true },
    window_maximize_toggle: false,
  });
  render(
    <DesktopTitleBar
      overlayActive
      appTools={<TitleBarControl label="Search" onPress={vi.fn()} />}
    />,
  );
  expect(button("Search")).toBeNull();
  const bar = screen.getByTestId("shared-shell-titlebar-actions").parentElement;
  // The same number that the shell gives its content while an overlay is active; the bar must lie
  // above it for its buttons to be clicked.
  const coveredContentZIndex = 10_000;
  expect(Number(bar?.style.zIndex)).toBeGreaterThan(coveredContentZIndex);
  fireEvent.click(await screen.findByRole("button", { name: "Restore down" }));
  await screen.findByRole("button", { name: "Maximize" });
  fireEvent.click(screen.getByRole("button", { name: "Close" }));
  await waitFor(() => expect(shell.commands.at(-1)?.[0]).toBe("window_close"));
  expect(screen.getByTestId("shared-shell-titlebar-drag-region").dataset).toHaveProperty(
    "tauriDragRegion",
  );
});

test("the newest window title wins, and an equal one notifies nobody", () => {
  const listener = vi.fn();
  onTestFinished(subscribeDesktopTitle(listener));
  setDesktopTitle({ title: " A " }, "a");
  setDesktopTitle({ title: "B" }, "b");
  setDesktopTitle({ title: "B", muted: false }, "b");
  // Only the first two calls notify. The third repeats "B", and `muted: false` counts the same as
  // leaving it out.
  expect([getDesktopTitle()?.title, listener.mock.calls.length]).toEqual(["B", 2]);
  // A blank title withdraws the entry of "b", which brings back the older title of "a", trimmed.
  setDesktopTitle({ title: " " }, "b");
  expect(getDesktopTitle()?.title).toBe("A");
  clearDesktopTitle("a");
  expect(getDesktopTitle()).toBeNull();
});
