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

test("listeners hear their own topics and whatever concerns all", () => {
  const heard = vi.fn();
  const stops = [
    subscribeControlInvalidations(["entities"], () => {
      throw new Error("A listener of its own.");
    }),
    subscribeControlInvalidations(["entities", "of-this-client"], heard),
  ];
  for (const topic of ["entities", "analytics", "of-this-client", "all"]) {
    emitControlInvalidation({ topic });
  }
  expect(heard.mock.calls.map(([event]) => event.topic)).toEqual([
    "entities",
    "of-this-client",
    "all",
  ]);
  for (const stop of stops) stop();
  emitControlInvalidation({ topic: "all" });
  expect(heard).toHaveBeenCalledTimes(3);
});

test.each([
  ["state.invalidate", { topic: "line-external-ci", machineId: "m1" }, true],
  ["state.invalidate", { topic: "Entities" }, false],
  ["state.invalidate", { topic: "of-this-client" }, false],
  ["state.invalidate", ["entities"], false],
  ["state.invalidate", undefined, false],
  ["state.invalidated", { topic: "entities" }, false],
])("the server's event %s with %j is taken: %s", (type, payload, taken) => {
  const heard = vi.fn();
  const stop = subscribeControlInvalidations(["line-external-ci", "entities"], heard);
  expect(applyControlInvalidationEvent(type, payload)).toBe(taken);
  expect(heard.mock.calls).toEqual(taken ? [[payload]] : []);
  stop();
});

test("screens and listeners follow the connection, which a preview pins", () => {
  render(<Connection />);
  const heard = vi.fn();
  subscribeControlRealtimeConnection(heard);
  expect(screen.getByText("away")).toBeTruthy();
  act(() => {
    setControlRealtimeConnected(true);
    setControlRealtimeConnected(true);
  });
  expect(screen.getByText("live")).toBeTruthy();
  act(() => setControlRealtimeConnected(false));
  expect(heard.mock.calls).toEqual([[true], [false]]);

  act(pinControlRealtimeConnectedForPreview);
  setControlRealtimeConnected(false);
  expect(isControlRealtimeConnected()).toBe(true);
});
