import { loadDesktopShell } from "@zanvo/zoda/platform/desktopShell";
import * as v from "valibot";
import type { ManagerNavigationTarget } from "./desktopShell";

/**
 * Where the shell wants its windows to go. Every subscription ends with the function that it gives,
 * and fails outside the shell. A cancellation signal only silences it.
 */

const mainNavigationRequest = v.object({
  accountId: v.string(),
  serverUrl: v.string(),
  path: v.string(),
});

/** Show this app path for this account and server in the main window. */
export type MainNavigationRequest = v.InferOutput<typeof mainNavigationRequest>;

const managerNavigation = v.object({
  target: v.nullable(
    v.looseObject({
      accountId: v.string(),
      serverUrl: v.string(),
      destination: v.object({
        section: v.picklist(["system", "access"]),
        view: v.nullish(v.string()),
      }),
    }),
  ),
});

/** Hears nothing in any window but the main one. */
export async function zanvoNativeSubscribeMainNavigation(
  listener: (request: MainNavigationRequest) => void,
  signal?: AbortSignal,
): Promise<() => void> {
  const window = (await loadDesktopShell()).currentWindow();
  if (window.label !== "main" || signal?.aborted) return () => undefined;
  return window.listen("zanvo-main-navigation", ({ payload }) => {
    const request = v.safeParse(mainNavigationRequest, payload);
    if (request.success && !signal?.aborted) listener(request.output);
  });
}

/**
 * Hears nothing in any window but the manager. The shell answers each "ready" with the navigation
 * event, so "ready" goes out only once both listeners are in place.
 */
export async function zanvoNativeSubscribeManagerNavigation(
  listener: (target: ManagerNavigationTarget | null) => void,
  signal?: AbortSignal,
): Promise<() => void> {
  const shell = await loadDesktopShell();
  const window = shell.currentWindow();
  if (window.label !== "manager" || signal?.aborted) return () => undefined;

  const endings: (() => void)[] = [];
  const unsubscribe = (): void => {
    for (const end of endings.splice(0)) end();
  };
  const announceReady = async (): Promise<void> => {
    if (!signal?.aborted) await shell.emit("zanvo-manager-navigation-ready");
  };
  try {
    endings.push(
      await window.listen("zanvo-manager-navigation", ({ payload }) => {
        const navigation = v.safeParse(managerNavigation, payload);
        if (navigation.success && !signal?.aborted) {
          listener(managerNavigationTarget(navigation.output.target));
        }
      }),
    );
    endings.push(
      await window.listen("zanvo-manager-navigation-pending", () => {
        announceReady().catch((error: unknown) => {
          console.warn("[Zanvo Manager] could not receive navigation:", error);
        });
      }),
    );
    await announceReady();
  } catch (error) {
    unsubscribe();
    throw error;
  }
  return unsubscribe;
}

/** Hears the navigation of this app window as the shell sends it. */
export async function zanvoNativeSubscribeAppWindowNavigation(
  listener: (navigation: unknown) => void,
): Promise<() => void> {
  const window = (await loadDesktopShell()).currentWindow();
  return window.listen("zanvo-app-window-navigate", ({ payload }) => listener(payload));
}

function managerNavigationTarget(
  target: v.InferOutput<typeof managerNavigation>["target"],
): ManagerNavigationTarget | null {
  if (!target) return null;
  const { section, view } = target.destination;
  return { ...target, destination: view == null ? { section } : { section, view } };
}
