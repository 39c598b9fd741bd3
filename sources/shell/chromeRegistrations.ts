/**
 * Hooks through which a page tells the enclosing `DesktopChromeShell` what it needs. A registration lasts
 * while its component is mounted and does nothing outside a shell.
 */

import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { useRegisteredValue } from "@zanvo/zoda/ui/pageLayout/shellHost/registries";
import { createContext, type ReactNode, useContext, useLayoutEffect } from "react";

export type DesktopChromeMode = "full" | "minimal" | "hidden";

export interface DesktopChromeManager {
  readonly available: boolean;
  open(): void;
}

export interface ChromeRegistry {
  /** By the id of the registering component, in registration order. */
  readonly modes: Store<ReadonlyMap<string, DesktopChromeMode>>;
  readonly extensionStatus: Store<ReadonlyMap<string, ReactNode>>;
  readonly navigation: Store<{ readonly element: ReactNode } | null>;
  readonly overlayActive: Store<boolean>;
}

export const ChromeRegistryContext = createContext<ChromeRegistry | null>(null);
export const ChromeManagerContext = createContext<DesktopChromeManager | null>(null);

export function createChromeRegistry(): ChromeRegistry {
  return {
    modes: createStore<ReadonlyMap<string, DesktopChromeMode>>(new Map()),
    extensionStatus: createStore<ReadonlyMap<string, ReactNode>>(new Map()),
    navigation: createStore<{ readonly element: ReactNode } | null>(null),
    overlayActive: createStore(false),
  };
}

/** The most restrictive of the registered modes. */
export function effectiveChromeMode(
  modes: ReadonlyMap<string, DesktopChromeMode>,
): DesktopChromeMode {
  const registered = [...modes.values()];
  if (registered.includes("hidden")) return "hidden";
  return registered.includes("minimal") ? "minimal" : "full";
}

export function useDesktopChromeMode(mode: DesktopChromeMode | null): void {
  useRegisteredValue(useContext(ChromeRegistryContext)?.modes, mode);
}

export function useDesktopChromeHidden(hidden: boolean): void {
  useDesktopChromeMode(hidden ? "hidden" : "full");
}

export function useDesktopChromeExtensionStatus(status: ReactNode, enabled: boolean): void {
  useRegisteredValue(
    useContext(ChromeRegistryContext)?.extensionStatus,
    enabled && status !== false ? status : null,
  );
}

export function useDesktopChromeNavigation(element: ReactNode): void {
  const slot = useContext(ChromeRegistryContext)?.navigation;
  useLayoutEffect(() => {
    const entry = { element };
    slot?.set(entry);
    // Another component may have taken the slot since; its element must stay.
    return () => slot?.update((current) => (current === entry ? null : current));
  }, [slot, element]);
}

/** All components share one flag: the latest change wins. */
export function useDesktopChromeOverlayActive(active: boolean): void {
  const flag = useContext(ChromeRegistryContext)?.overlayActive;
  useLayoutEffect(() => {
    flag?.set(active);
    return () => flag?.set(false);
  }, [flag, active]);
}

export function useDesktopChromeManager(): DesktopChromeManager | null {
  return useContext(ChromeManagerContext);
}
