/*
 * Tests the invalidation broadcast and the connection state through the module's public functions
 * and a small component that uses the hook. The state lives in the module and is shared by the
 * tests, and pinning it cannot be undone, so the pin comes at the very end.
 */
import { act, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import {
  applyControlInvalidationEvent,
  emitControlInvalidation,
  isControlRealtimeConnected,
  pinControlRealtimeConnectedForPreview,
  setControlRealtimeConnected,
  subscribeControlInvalidations,
  subscribeControlRealtimeConnection,
  useControlRealtimeConnected,
} from "./controlInvalidation";

function Connection() {
  return <p>{useControlRealtimeConnected() ? "live" : "away"}</p>;
}

test('listeners receive their own topics and the topic "all"', () => {
  const listener = vi.fn();
  const stops = [
    subscribeControlInvalidations(["entities"], () => {
      throw new Error("A listener of its own.");
    }),
    subscribeControlInvalidations(["entities", "of-this-client"], listener),
  ];
  // "analytics" is the one topic the listener did not ask for; "all" arrives without being asked
  // for.
  for (const topic of ["entities", "analytics", "of-this-client", "all"]) {
    emitControlInvalidation({ topic });
  }
  expect(listener.mock.calls.map(([event]) => event.topic)).toEqual([
    "entities",
    "of-this-client",
    "all",
  ]);
  for (const stop of stops) stop();
  emitControlInvalidation({ topic: "all" });
  expect(listener).toHaveBeenCalledTimes(3);
});

// Server topics must match a known name exactly, including case. "of-this-client" can be emitted
// locally, as above, but is refused when it comes from the server.
test.each([
  ["state.invalidate", { topic: "line-external-ci", machineId: "m1" }, true],
  ["state.invalidate", { topic: "Entities" }, false],
  ["state.invalidate", { topic: "of-this-client" }, false],
  ["state.invalidate", ["entities"], false],
  ["state.invalidate", undefined, false],
  ["state.invalidated", { topic: "entities" }, false],
])("the server event %s with %j is handled: %s", (type, payload, taken) => {
  const listener = vi.fn();
  const stop = subscribeControlInvalidations(["line-external-ci", "entities"], listener);
  expect(applyControlInvalidationEvent(type, payload)).toBe(taken);
  expect(listener.mock.calls).toEqual(taken ? [[payload]] : []);
  stop();
});

test("screens and listeners follow the connection state, which a preview can pin", () => {
  render(<Connection />);
  const listener = vi.fn();
  subscribeControlRealtimeConnection(listener);
  expect(screen.getByText("away")).toBeTruthy();
  // Setting the same value twice notifies once, so the listener later shows one `true`, not two.
  act(() => {
    setControlRealtimeConnected(true);
    setControlRealtimeConnected(true);
  });
  expect(screen.getByText("live")).toBeTruthy();
  act(() => setControlRealtimeConnected(false));
  expect(listener.mock.calls).toEqual([[true], [false]]);

  // Pinned while the state is false, so this both raises it and makes the following `false`
  // ineffective.
  act(pinControlRealtimeConnectedForPreview);
  setControlRealtimeConnected(false);
  expect(isControlRealtimeConnected()).toBe(true);
});
