/*
 * Plays checks and changes of the message list against the hook, and reads after each whether the
 * transcript would keep still.
 */
import { renderHook } from "@testing-library/react";
import type { AgentChatMessage, AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { expect, test } from "vitest";
import { useStillRequests } from "./useStillRequests";

test("the transcript keeps still while the same requests wait in sight", () => {
  const messages: Partial<AgentChatMessage>[] = [];
  // The hook gets this very array, so a later push changes what it reads without a render.
  const runtime = { getMessages: () => ({ messages }) } as unknown as AgentChatRuntime;
  const { result, rerender } = renderHook((width) => useStillRequests(runtime, "s1", width), {
    initialProps: 390,
  });
  // Goes through `result.current` each time, since another width makes a new object that has seen
  // no check.
  const keepsStill = () => result.current.keepsStill();
  const afterCheck = (isInSight = true) => {
    result.current.onCheck(isInSight);
    return keepsStill();
  };
  const request = (id: string) =>
    messages.push({
      id,
      tool: { id, name: "x", state: "running", permission: { id, status: "pending" } },
    });

  expect(afterCheck()).toBe(false);
  request("r1");
  // The first check can find it on its way into sight.
  expect([afterCheck(), afterCheck()]).toEqual([false, true]);
  messages.push({ id: "m1", kind: "agent-text" });
  expect(keepsStill()).toBe(true);
  for (const change of [
    () => request("r2"),
    () => messages.push({ id: "m2", kind: "user-text" }),
    () => result.current.letFollow(),
    // The phone is turned.
    () => rerender(844),
  ]) {
    change();
    // The change alone ends the stillness, the first check only notes what is open now, and the
    // second finds it unchanged.
    expect([keepsStill(), afterCheck(), afterCheck()]).toEqual([false, false, true]);
  }
  expect(afterCheck(false)).toBe(false);
});
