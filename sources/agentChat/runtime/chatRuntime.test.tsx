/*
 * Checks the reading hooks with and without a provider, then through a change of the runtime while
 * they stay mounted.
 */
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test } from "vitest";
import { createTestChat } from "../testing/testChat";
import {
  AgentChatProvider,
  AgentMessageActionsProvider,
  useAgentChatRuntime,
  useAgentMessageActionsRenderer,
  useAgentSession,
  useAgentUiSetting,
} from "./chatRuntime";

/**
 * Calls the optional hooks in one component, so one result shows them all. The empty session id
 * stands for having no session.
 */
const useAll = () => ({
  setting: useAgentUiSetting("wrap", "fallback"),
  session: useAgentSession("s1"),
  noSession: useAgentSession(""),
  actions: useAgentMessageActionsRenderer(),
});

test("without a provider only the required runtime throws", () => {
  expect(renderHook(useAll).result.current).toEqual({
    setting: "fallback",
    session: null,
    noSession: null,
    actions: null,
  });
  expect(() => renderHook(useAgentChatRuntime)).toThrow("AgentChatProvider is required");
});

test("the hooks follow the runtime, and a stored false wins over the fallback", () => {
  // The stored null counts as no setting and gives the fallback, unlike the false stored later.
  const runtime = {
    ...createTestChat({ settings: { wrap: null } }),
    // The actions provider below has no renderer, so the hook must find this one.
    renderMessageActions: () => null,
  };
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AgentChatProvider runtime={runtime}>
      <AgentMessageActionsProvider>{children}</AgentMessageActionsProvider>
    </AgentChatProvider>
  );
  const { result } = renderHook(useAll, { wrapper });
  expect(result.current.setting).toBe("fallback");
  // The hooks see the change only through their subscription, as nothing rerenders the wrapper.
  act(() => runtime.change({ settings: { wrap: false }, session: { thinking: true } }));
  expect(result.current).toEqual({
    setting: false,
    session: { thinking: true },
    noSession: null,
    actions: runtime.renderMessageActions,
  });
});
