/*
 * Exercises the popover through its host and portal, and in the last test through the bridge
 * alone. `open` shows one popover and returns a function that renders new children into the same
 * host, so each test can change one thing and see how the popover ends. Endings and focus returns
 * are logged as strings in one shared array, which makes their order and their absence part of
 * each assertion.
 */
import { act, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { press } from "@zanvo/zoda/testing/press";
import { createRef, type ReactNode, useState } from "react";
import { Text, View } from "react-native";
import { afterEach, assert, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { always, measureViews } from "../testing/composerScreen";
import { NativePopoverHost } from "./nativePopoverHost";
import { NativePopoverPortal, type NativePopoverPortalProps } from "./nativePopoverPortal";
import { NativePopoverBridge, type PopoverRenderArgs } from "./popoverBridge";

let events: string[] = [];
/**
 * The arguments of the latest render, through which tests dismiss the popover or ask whether it is
 * current. It is not reset between tests; `open` overwrites it.
 */
let rendered: PopoverRenderArgs | undefined;

function Popover({ name, ...props }: { name: string } & Partial<NativePopoverPortalProps>) {
  // Held in state instead of a ref, because the portal can only be rendered after the view exists,
  // and setting state causes that second render.
  const [trigger, setTrigger] = useState<View | null>(null);
  return (
    <View ref={setTrigger}>
      {trigger && (
        <NativePopoverPortal
          trigger={trigger}
          activation={name}
          sourceIsCurrent={always}
          onDismiss={(reason) => events.push(`${name} ${reason}`)}
          onRestoreFocus={() => events.push(`${name} focus`)}
          render={(args) => {
            rendered = args;
            return <Text>{name}</Text>;
          }}
          {...props}
        />
      )}
    </View>
  );
}

/** Shows the popover "first", and returns the function that renders something else. */
async function open() {
  measureViews();
  const { rerender } = render(<View />);
  // Renders into the same root with the same host props, so that only the children or the owner
  // differ from one call to the next.
  const show = (children: ReactNode, ownerKey = "a") =>
    act(async () =>
      rerender(
        <NativePopoverHost
          ownerKey={ownerKey}
          scopeKey={null}
          active
          isCurrentOwner={always}
          Viewport={View}
        >
          {children}
        </NativePopoverHost>,
      ),
    );
  await show([first]);
  await screen.findByText("first");
  return show;
}

/**
 * A single element with a fixed key, so React keeps the portal mounted whenever it is shown again.
 */
const first = <Popover key="first" name="first" />;
const isShown = () => screen.queryByTestId("native-popover-layer") !== null;

beforeEach(() => {
  events = [];
});
// Tests that use fake timers rely on this to end them, even when an assertion fails.
afterEach(() => void vi.useRealTimers());

// All three routes must log the reason before the focus event, and leave the last render's
// arguments out of date.
test.each([
  ["outside", () => press("Dismiss selector")],
  ["back", () => fireEvent.keyDown(document.body, { key: "Escape" })],
  ["selection", () => act(() => rendered?.dismiss("selection"))],
])("the user's dismissal %j gives the focus back", async (reason, dismiss) => {
  await open();
  expect(screen.getByTestId("native-popover-background").getAttribute("aria-hidden")).toBe("true");
  expect(rendered?.anchorLocal.y).toBe(700);
  await dismiss();
  expect([events, isShown(), rendered?.isCurrent()]).toEqual([
    [`first ${reason}`, "first focus"],
    false,
    false,
  ]);
});

test("a second popover supersedes the first, and a removed portal ends silently", async () => {
  const show = await open();
  // The first portal stays mounted here, so its end comes from the second one opening and not from
  // its own removal.
  await show([first, <Popover key="second" name="second" />]);
  await screen.findByText("second");
  await show([first]);
  // No "second" entry: removing a portal reports no dismissal. No focus entry either, as being
  // superseded doesn't return it.
  expect([events, isShown()]).toEqual([["first superseded"], false]);
});

// The new `sourceIsCurrent` also returns true, so it is the change of function that ends the
// popover. The repeated key makes React update the mounted portal instead of replacing it.
test.each([
  ["the host's owner", first, "b"],
  ["the portal's source", <Popover key="first" name="first" sourceIsCurrent={() => true} />, "a"],
])(
  "a change of %s ends the popover without giving the focus back",
  async (_, popover, ownerKey) => {
    const show = await open();
    await show([popover], ownerKey);
    expect([events, isShown()]).toEqual([["first owner"], false]);
  },
);

test("a moved trigger shows only a Close control until it has been measured again", async () => {
  const show = await open();
  // Only now, since `open` waits for the popover in real time.
  vi.useFakeTimers();
  // Kept because the render after the new measurement replaces `rendered`; the old arguments must
  // report that they are out of date while the new ones are current.
  const before = rendered;
  await show([<Popover key="first" name="first" geometryKey="moved" />]);
  screen.getByTestId("native-popover-pending-close");
  act(() => void vi.advanceTimersByTime(64));
  screen.getByText("first");
  expect([before?.isCurrent(), rendered?.isCurrent()]).toEqual([false, true]);
});

test("a viewport that changes its size is measured again; a confirmed size changes nothing", async () => {
  vi.useFakeTimers();
  // The mock reads this variable at each call, so changing it later resizes the viewport for the
  // next measurement.
  let height = 800;
  const measure = vi.spyOn(Element.prototype, "getBoundingClientRect");
  measure.mockImplementation(() => DOMRect.fromRect({ width: 400, height }));
  // Registered at once so that the patched prototype is restored even if the test fails further
  // down.
  onTestFinished(() => measure.mockRestore());
  const viewport = createRef<View>();
  render(<View ref={viewport} />);
  assert(viewport.current);
  const bridge = new NativePopoverBridge(viewport, always);
  bridge.activate();
  bridge.present({
    activation: 1,
    lease: { live: true },
    // A trigger need not be a view, as long as it can measure itself.
    trigger: { measureInWindow: (receive) => receive(0, 0, 40, 40) },
    sourceIsCurrent: always,
    onDismiss() {},
    onRestoreFocus() {},
    content: {},
    theme: renderHook(useAgentUiTheme).result.current,
    render: () => null,
  });
  // Lets the first measurement finish, including promises that wait between timers.
  await vi.advanceTimersByTimeAsync(0);
  const measuredHeight = () => bridge.presentation.getSnapshot()?.geometry?.viewport.height;
  const layOut = () => bridge.viewportLaidOut({ x: 0, y: 0, width: 400, height });
  // Reports the height already measured, 800, so the geometry must survive.
  layOut();
  expect(measuredHeight()).toBe(800);

  height = 500;
  layOut();
  // A layout of 500 against a measured 800 clears the geometry until a new measurement is in.
  expect(measuredHeight()).toBeUndefined();
  await vi.advanceTimersByTimeAsync(64);
  // The same report of 500 now agrees with the measurement, so it no longer clears anything.
  layOut();
  expect(measuredHeight()).toBe(500);
});
