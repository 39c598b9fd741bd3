/** Tells a call from the permission request that is attached to it. */
import { namesInput } from "@zanvo/zoda/projection/messages/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";

export function awaitsPermission({ permission }: StoreToolCall): boolean {
  return permission?.status === "pending";
}

/** Marks a request whose time has passed as expired, since the agent may not have closed it yet. */
export function withLapsedRequest(tool: StoreToolCall): StoreToolCall {
  const { permission, state } = tool;
  if (!permission || !awaitsPermission(tool)) return tool;
  return {
    ...tool,
    state: state === "running" ? "stopped" : state,
    permission: { ...permission, status: "expired" },
  };
}

/**
 * A gate can attach to another call than the one it guards, even to a finished one. While it waits, the
 * user must see what it asks for, and not that call's input, description or outcome.
 */
export function shownCall(tool: StoreToolCall): StoreToolCall {
  if (!awaitsPermission(tool)) return tool;
  const { id, name, permission } = tool;
  return { id, name, permission, state: "running", input: requestedInput(tool) };
}

/** A gate that names no input stands for its call's; showing none would ask for a blind approval. */
export function requestedInput({ input, permission }: StoreToolCall): unknown {
  return namesInput(permission?.arguments) ? permission?.arguments : input;
}
