/*
 * Renders the message pieces into a DOM and checks mostly the text that results, so the order of
 * name, role, body and footer is tested along with their presence. The tests of timing run on fake
 * timers, which must be in place before the component under test starts its own. Two tests
 * rerender one mounted instance, because what they check is state that survives a change of props.
 */
import { act, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { useEffect } from "react";
import { Text, TextInput } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { agentText } from "../testing/testChat";
import { AgentMessageActionSurface, useAgentMessageActionVisibility } from "./actionSurface";
import { useAgentMessageFooterParts } from "./footerParts";
import { AgentReasoningDisclosure } from "./messageBody";
import { AgentMessageFrame } from "./messageFrame";
import { AgentMessageRow } from "./messageRow";

// Runs after a failed test too, so fake time cannot leak into the tests that follow.
afterEach(() => vi.useRealTimers());

test("footers age together on one timer, which stops with the last of them", () => {
  vi.useFakeTimers();
  const timestamp = Date.now();
  // Two separate hooks, yet the count below must be one: the timer belongs to all footers
  // together.
  const footers = [1, 2].map(() => renderHook(() => useAgentMessageFooterParts({ timestamp })));
  expect(vi.getTimerCount()).toBe(1);
  act(() => vi.advanceTimersByTime(60_000));
  expect(footers.map(({ result }) => result.current.timestampLabel)).toEqual([
    "1 min ago",
    "1 min ago",
  ]);
  // The timer stands still while the computer sleeps.
  vi.setSystemTime(timestamp + 8 * 3_600_000);
  // Setting the system time moves the clock by 8 hours without firing a timer. Within the next 5
  // seconds a tick must read the clock afresh; a label that counted ticks would still be near one
  // minute.
  act(() => vi.advanceTimersByTime(5000));
  expect(footers[0]?.result.current.timestampLabel).toBe("8 hrs ago");
  for (const footer of footers) footer.unmount();
  expect(vi.getTimerCount()).toBe(0);
});

// The second timestamp lies far beyond the range of a JavaScript date, so the time and the token
// count vanish while the metadata stays, without its separator. A continuation drops the header
// and its time, and `showFooter` brings the time back.
test.each([
  [{}, "Adaworkerbodyjust now · 1.2k tok\u00A0· note"],
  [{ subtitle: "", timestamp: Date.now() * 1e6 }, "Adabodynote"],
  [{ isContinuation: true }, "bodynote"],
  [
    { isContinuation: true, showFooter: true, presentation: "compact" as const },
    "bodyjust now · 1.2k tok\u00A0· note",
  ],
])("a frame with %j", (props, text) => {
  // The case's props are spread after these and win. The 1234 tokens appear as "1.2k tok".
  const base = {
    name: "Ada",
    role: "worker",
    timestamp: Date.now(),
    footerTokens: 1234,
    footerMetadata: "note",
  };
  const { container } = render(
    <AgentMessageFrame {...base} {...props}>
      <Text>body</Text>
    </AgentMessageFrame>,
  );
  expect(container.textContent).toBe(text);
});

test("a frame that changes its layout keeps what was typed inside it", () => {
  // The input has no `value` prop, so the typed text lives only in the mounted element. A remount
  // during the change of layout would show an empty field.
  const frame = (presentation: "default" | "compact") => (
    <AgentMessageFrame name="Agent" presentation={presentation}>
      <TextInput />
    </AgentMessageFrame>
  );
  const { rerender } = render(frame("default"));
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "Use ls" } });
  rerender(frame("compact"));
  expect(screen.getByRole<HTMLInputElement>("textbox").value).toBe("Use ls");
});

test("a reasoning disclosure opens when asked later, and remembers that while collapsed", () => {
  const disclosure = (props: object) => (
    <AgentReasoningDisclosure title="Why" {...props}>
      <Text>because</Text>
    </AgentReasoningDisclosure>
  );
  const { container, rerender } = render(disclosure({}));
  // The order matters, since each step rerenders the same instance: the first opens it after
  // mounting, the second hides the body, and the third shows that the open state was kept.
  const texts = [{ initiallyExpanded: true }, { collapsed: true }, {}].map((props) => {
    rerender(disclosure(props));
    return container.textContent;
  });
  expect(texts).toEqual(["Why▾because", "Why", "Why▾because"]);
  fireEvent.click(screen.getByRole("button"));
  expect(container.textContent).toBe("Why›");
});

// An error without its own renderer uses the one for events and gets no actions. The unknown kind
// shows the reverse: actions but no content.
test.each([
  [{ kind: "user-text" }, "useractions"],
  [{ kind: "agent-error" }, "event"],
  [{ kind: "system", text: null, displayText: "shown" }, "shown"],
  [{ kind: "system", text: "", displayText: "shown" }, ""],
  [{ kind: "unknown" }, "actions"],
])("the row of %j", (fields, text) => {
  const say = (word: string) => () => <Text>{word}</Text>;
  const { container } = render(
    <AgentMessageRow
      message={agentText("m", fields)}
      renderUserText={say("user")}
      renderAgentText={say("agent")}
      renderToolCall={say("tool")}
      renderAgentEvent={say("event")}
      renderActions={say("actions")}
    />,
  );
  expect(container.textContent).toBe(text);
});

/**
 * Registers both menus before releasing the older one, so the release must remove only its own
 * entry and leave the newer menu in place.
 */
function Menus({ older, newer }: Record<"older" | "newer", () => void>) {
  const { registerNativeMenu } = useAgentMessageActionVisibility();
  useEffect(() => {
    const releaseOlder = registerNativeMenu?.(older);
    registerNativeMenu?.(newer);
    releaseOlder?.();
  }, [registerNativeMenu, older, newer]);
  return null;
}

test("a long press opens the newest menu, even after an older one was released", () => {
  vi.useFakeTimers();
  const [older, newer] = [vi.fn(), vi.fn()];
  render(
    <AgentMessageActionSurface actions={<Menus older={older} newer={newer} />}>
      <Text>message</Text>
    </AgentMessageActionSurface>,
  );
  // One finger, listed in both arrays as a touch start reports it. It never moves, so holding it
  // for 600 ms must count as a long press.
  const touches = [{ identifier: 0, pageX: 5, pageY: 5 }];
  fireEvent.touchStart(screen.getByText("message"), { touches, changedTouches: touches });
  act(() => vi.advanceTimersByTime(600));
  expect([older.mock.calls.length, newer.mock.calls.length]).toEqual([0, 1]);
});
