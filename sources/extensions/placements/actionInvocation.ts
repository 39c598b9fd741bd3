/** Invokes an extension's action, but only an installed one that the caller has allowed. */
import { invokePlatformExtensionUiAction } from "../api/runtimeApi";
import type { ExtensionActionEntry } from "../contracts/actionEntries";
import { type Contributed, getInstalledActions } from "../state/installedEntries";
import type { PlatformExtensionState } from "../state/stateTypes";
import { isPlainRecord, normalizeActionPayload } from "./actionPayload";

export interface AllowedAction {
  /** Only "action" allows an invocation. */
  readonly kind: string;
  readonly id: string;
}

export interface ActionInvocation {
  readonly state: PlatformExtensionState;
  readonly packageId: string;
  readonly actionId: string;
  readonly allowedActions: readonly AllowedAction[];
  readonly context?: { readonly sessionId?: string; readonly projectId?: string };
  /** Anything but a plain record is sent as an empty one. */
  readonly payload?: unknown;
}

/**
 * Returns null when the package id is empty, when no "action" entry in the list has this id, or
 * when that package has no such installed action. The list is checked first, so the state is not
 * searched for an action that the caller did not allow. If a package lists an id twice, the first
 * match wins.
 */
export function resolveInstalledSurfaceAction(
  state: PlatformExtensionState,
  packageId: string,
  actionId: string,
  allowedActions: readonly AllowedAction[],
): Contributed<ExtensionActionEntry> | null {
  const isAllowed = allowedActions.some(({ kind, id }) => kind === "action" && id === actionId);
  if (!packageId || !isAllowed) return null;
  const installed = getInstalledActions(state);
  return (
    installed.find(({ extensionId, id }) => extensionId === packageId && id === actionId) ?? null
  );
}

/**
 * Since the function is async, a refusal reaches the caller as a rejected promise, not as a
 * synchronous throw.
 */
export async function invokeInstalledSurfaceAction(request: ActionInvocation): Promise<unknown> {
  const { state, packageId, actionId, allowedActions, context, payload } = request;
  const action = resolveInstalledSurfaceAction(state, packageId, actionId, allowedActions);
  if (!action) throw new Error("extension_action_unavailable");
  // An array or class instance as payload becomes `{}`, but a plain record with refused content
  // makes the normalization throw, so nothing is sent. Session and project ids travel beside the
  // payload, not in it.
  return invokePlatformExtensionUiAction({
    actionId: action.id,
    packageId,
    providesId: action.id,
    payload: normalizeActionPayload(isPlainRecord(payload) ? payload : {}),
    sessionId: context?.sessionId,
    projectId: context?.projectId,
  });
}
