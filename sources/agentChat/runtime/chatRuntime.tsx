/** The providers through which a host supplies its runtime, and the hooks that read it. */
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useCallback,
  useContext,
  useSyncExternalStore,
} from "react";
import type { AgentChatRuntime, AgentChatSession, AgentMessageActionsRenderer } from "./chatTypes";

/**
 * The null default is how the hooks recognise that no provider is above them.
 */
const RuntimeContext = createContext<AgentChatRuntime | null>(null);
const ActionsRendererContext = createContext<AgentMessageActionsRenderer | null>(null);

export function AgentChatProvider({
  runtime,
  children,
}: {
  readonly runtime: AgentChatRuntime;
  readonly children?: ReactNode;
}): ReactElement {
  return <RuntimeContext value={runtime}>{children}</RuntimeContext>;
}

export function useOptionalAgentChatRuntime(): AgentChatRuntime | null {
  return useContext(RuntimeContext);
}

export function useAgentChatRuntime(): AgentChatRuntime {
  const runtime = useOptionalAgentChatRuntime();
  if (!runtime) {
    throw new Error("AgentChatProvider is required before using agent chat runtime APIs.");
  }
  return runtime;
}

/**
 * `select` runs on each read and its results are compared by identity. It must return the same
 * value until the runtime changes; building a new object on each call would cause endless renders.
 */
function useRuntimeValue<Value>(select: (runtime: AgentChatRuntime) => Value): Value | null {
  const runtime = useOptionalAgentChatRuntime();
  // A stable function keeps React from subscribing again on each render; a new runtime does cause
  // a new subscription. Without a runtime, or one that cannot subscribe, the cleanup does nothing.
  const subscribe = useCallback(
    (listener: () => void) => runtime?.subscribe?.(listener) ?? (() => {}),
    [runtime],
  );
  const read = () => (runtime ? select(runtime) : null);
  return useSyncExternalStore(subscribe, read, read);
}

/** A local setting, unvalidated. A stored false, 0 or "" wins over the fallback. */
export function useAgentUiSetting(key: string, fallback: unknown): unknown {
  return useRuntimeValue((runtime) => runtime.getLocalSettings()?.[key]) ?? fallback;
}

export function useAgentSession(sessionId: string): AgentChatSession | null {
  // An empty id is never looked up, and an undefined result becomes null.
  return useRuntimeValue((runtime) => (sessionId ? runtime.getSession(sessionId) : null)) ?? null;
}

export function AgentMessageActionsProvider({
  renderer = null,
  children,
}: {
  readonly renderer?: AgentMessageActionsRenderer | null;
  readonly children?: ReactNode;
}): ReactElement {
  return <ActionsRendererContext value={renderer}>{children}</ActionsRendererContext>;
}

/**
 * The provider's renderer wins over the runtime's. The runtime's is read during render without a
 * subscription, so replacing it on the same runtime object does not by itself update the caller.
 */
export function useAgentMessageActionsRenderer(): AgentMessageActionsRenderer | null {
  const provided = useContext(ActionsRendererContext);
  const runtime = useOptionalAgentChatRuntime();
  return provided ?? runtime?.renderMessageActions ?? null;
}
