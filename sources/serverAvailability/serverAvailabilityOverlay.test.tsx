/*
 * Renders the overlay around small pages and checks what a person meets during an outage and after
 * it: what is covered, where the focus goes and what keeps its content. A stubbed `fetch` plays
 * the server and a fake clock drives the checks, while tests with a preview phase set the state
 * directly. Globals, timers and the realtime connection outlive a single test, so they are
 * restored after each one.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { zanvoNativeBundledBackendStarting } from "@zanvo/zoda/desktop/desktopShell";
import { setControlRealtimeConnected } from "@zanvo/zoda/realtime/controlInvalidation";
import { DesktopChromeShell } from "@zanvo/zoda/shell/desktopChromeShell";
import { Dialog } from "@zanvo/zoda/ui/overlays/standardModal";
import { afterEach, expect, test, vi } from "vitest";
import { ServerAvailabilityOverlay } from "./serverAvailabilityOverlay";

// With `spy`, the module keeps its real behaviour until a test overrides one of its functions.
vi.mock("@zanvo/zoda/desktop/desktopShell", { spy: true });

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
  setControlRealtimeConnected(false);
});

test("the overlay covers the page during an outage and leaves when the server is back", async () => {
  const probe = vi.fn(async () => new Response(null, { status: 503 }));
  vi.stubGlobal("fetch", probe);
  vi.useFakeTimers();
  render(
    <DesktopChromeShell>
      <ServerAvailabilityOverlay serverUrl="https://zanvo.test">
        <input aria-label="Draft" />
      </ServerAvailabilityOverlay>
    </DesktopChromeShell>,
  );
  const draft = screen.getByLabelText("Draft");
  draft.focus();
  // Advancing by zero lets the first probe's answer arrive without reaching the retry.
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(draft.closest("[inert]")).not.toBeNull();
  // The first retry is due 500 ms after the failure; the countdown shows that as one full second.
  expect(screen.getByRole("alert", { name: "Server unavailable" }).textContent).toContain(
    "Next check in 0:01",
  );
  expect(screen.getByTestId("desktop-shell-content").style.zIndex).toBe("10000");

  probe.mockResolvedValue(new Response());
  const check = screen.getByRole("button", { name: "Check server now" });
  // `fireEvent.click` does not move the focus as a real click can. The button is focused by hand,
  // so that the focus has to find its way back to the draft when the alert goes.
  check.focus();
  await act(async () => fireEvent.click(check));
  expect(screen.queryByRole("alert")).toBeNull();
  expect(document.activeElement).toBe(draft);
  // The same input element is still in the document, so the outage did not remount the page.
  expect([draft.isConnected, draft.closest("[inert]")]).toEqual([true, null]);
  expect(screen.getByTestId("desktop-shell-content").style.zIndex).toBe("1");
});

test.each([
  ["the realtime connection returns", () => setControlRealtimeConnected(true)],
  ["the user comes back to the window", () => fireEvent.focus(window)],
])("a long outage ends as soon as %s", async (_, event) => {
  const probe = vi.fn(async () => new Response(null, { status: 503 }));
  vi.stubGlobal("fetch", probe);
  vi.useFakeTimers();
  render(<ServerAvailabilityOverlay serverUrl="https://zanvo.test" />);
  // By now the quick retries have ended and the next automatic one is far off. No time passes
  // after this, so the event itself must bring the check.
  await act(() => vi.advanceTimersByTimeAsync(130_000));
  probe.mockResolvedValue(new Response());
  await act(async () => void event());
  expect(screen.queryByRole("alert")).toBeNull();

  setControlRealtimeConnected(false);
  probe.mockClear();
  // With the outage over, the same event must no longer start a probe.
  event();
  expect(probe).not.toHaveBeenCalled();
});

test.each([
  ["http://127.0.0.1:13040", false],
  ["https://zanvo.test", true],
])("while the shell starts its server, a silent %s covers the page: %s", async (url, isCovered) => {
  // The shell reports a start in both cases, but only the loopback address is excused for it. The
  // 2 seconds below lie well within the 90 that are forgiven.
  vi.mocked(zanvoNativeBundledBackendStarting).mockResolvedValue(true);
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("Failed to fetch")));
  vi.useFakeTimers();
  render(<ServerAvailabilityOverlay serverUrl={url} />);
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(screen.queryByRole("alert") !== null).toBe(isCovered);
});

test("the outage of a server that is no longer watched does not cover the page", async () => {
  vi.stubGlobal(
    "fetch",
    async (url: string) => new Response(null, { status: url.includes("old.test") ? 503 : 200 }),
  );
  vi.useFakeTimers();
  const { rerender } = render(<ServerAvailabilityOverlay serverUrl="https://old.test" />);
  // The URL changes before the old server's 503 has been handled, so that answer arrives for a
  // server that is no longer watched.
  rerender(<ServerAvailabilityOverlay serverUrl="https://new.test" />);
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("an open dialog is hidden during an outage and comes back with what was typed", () => {
  const close = vi.fn();
  const page = (phase: "available" | "unavailable") => (
    <ServerAvailabilityOverlay serverUrl="https://zanvo.test" previewPhase={phase}>
      <Dialog visible title="Rename" onClose={close}>
        <input aria-label="Name" />
      </Dialog>
    </ServerAvailabilityOverlay>
  );
  // Dispatched on the body, a key does not pass through the dialog or the alert, so only listeners
  // on the body or above it can react.
  const press = (key: string) => fireEvent.keyDown(document.body, { key });
  const { rerender } = render(page("available"));
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Typed" } });

  rerender(page("unavailable"));
  // The role query skips elements hidden from assistive technology, so this does not require the
  // dialog to be unmounted.
  expect(screen.queryByRole("dialog")).toBeNull();
  press("Tab");
  expect(screen.getByRole("alert").contains(document.activeElement)).toBe(true);
  press("Escape");
  expect(close).not.toHaveBeenCalled();

  rerender(page("available"));
  expect(screen.getByRole("dialog").contains(document.activeElement)).toBe(true);
  // The input is uncontrolled: its text exists only in the DOM element and would be lost if the
  // dialog were mounted anew.
  expect(screen.getByRole<HTMLInputElement>("textbox").value).toBe("Typed");
  press("Escape");
  // Exactly one call shows that the dialog reacts to Escape again and that the press during the
  // outage was not delivered late.
  expect(close).toHaveBeenCalledTimes(1);
});

test("a preview contacts no server", () => {
  vi.stubGlobal("fetch", vi.fn());
  render(<ServerAvailabilityOverlay serverUrl="https://zanvo.test" previewPhase="unavailable" />);
  fireEvent.click(screen.getByRole("button"));
  // The preview shows two minutes, not the 0:01 of a real first failure, and the click before it
  // must not send a request either.
  expect(screen.getByRole("alert").textContent).toContain("Next check in 2:00");
  expect(fetch).not.toHaveBeenCalled();
});
