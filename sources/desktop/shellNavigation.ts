/**
 * Subscriptions to the shell's navigation requests. Each resolves to an unsubscribe function and
 * rejects outside the shell. An aborted signal only mutes the listener; it does not unsubscribe.
 */
import { createLog } from "@zanvo/zoda/lib/log";
import { loadDesktopShell } from "@zanvo/zoda/platform/desktopShell";
import * as v from "valibot";
import type { ManagerNavigationTarget } from "./desktopShell";

const log = createLog("Zanvo Manager");

const mainNavigationRequest = v.object({
  accountId: v.string(),
  serverUrl: v.string(),
  path: v.string(),
});

/** A request to show an app path for an account and server in the main window. */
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

/** Does nothing outside the main window. */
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
 * Does nothing outside the manager window. The shell replies to each "ready" with the navigation
 * event, so "ready" is sent only after both listeners are registered.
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
          log.warn("could not receive navigation:", error);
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

/** Passes this app window's navigation events to the listener, unvalidated. */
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
