/**
 * The process-wide registries through which pages tell the shell what to show. Values are compared by
 * identity: memoize what you publish, or every render publishes again.
 */

import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useId,
  useLayoutEffect,
} from "react";
import type { View } from "react-native";
import {
  createKeyedRegistry,
  createRankedRegistry,
  type RankedRegistry,
  setRegistryValue,
  useRegisteredValue,
  useRegistrySelection,
} from "./registries";

export interface SharedShellTab {
  readonly id: string;
  readonly label: string;
  readonly disabled?: boolean;
}

export interface SharedShellPresentation {
  readonly title: string;
  readonly product?: string;
  readonly icon?: ReactNode;
  /** Replaces the tab strip. */
  readonly navigation?: ReactNode;
  readonly actions?: ReactNode;
  readonly tabs?: readonly SharedShellTab[];
  readonly activeTab?: string;
  readonly onTabChange?: (id: string) => void;
  readonly breadcrumb?: ReactNode;
  readonly breadcrumbIncludesTitle?: boolean;
  /** Hides both the contextual header and the tabs row. */
  readonly hidePageHeader?: boolean;
  /** Hides the icon and the title. */
  readonly hideIdentity?: boolean;
  readonly compactIdentity?: boolean;
}

export function activeTabLabel(presentation: SharedShellPresentation | null): string | undefined {
  return presentation?.tabs?.find(({ id }) => id === presentation.activeTab)?.label;
}

/** The form in which titles are compared. */
export function normalizeTitle(title: string | null | undefined): string {
  return title?.trim().toLowerCase() ?? "";
}

// Presentation and global actions

const presentations = createRankedRegistry<SharedShellPresentation>();
const globalActions = createRankedRegistry<ReactNode>();

export function setSharedShellPresentation(
  owner: string,
  presentation: SharedShellPresentation | null | undefined,
  priority = 0,
): void {
  if (!owner.trim()) return;
  if (presentation) presentations.publish(owner, presentation, priority);
  else presentations.withdraw(owner);
}

/** Only null withdraws. Undefined is stored, which lets a page hide actions of lower priority. */
export function setSharedShellGlobalActions(owner: string, actions: ReactNode, priority = 0): void {
  if (!owner.trim()) return;
  if (actions === null) globalActions.withdraw(owner);
  else globalActions.publish(owner, actions, priority);
}

export const clearSharedShellPresentation = presentations.withdraw;
export const clearSharedShellGlobalActions = globalActions.withdraw;
export const subscribeSharedShellPresentation = presentations.winner.subscribe;
export const subscribeSharedShellGlobalActions = globalActions.winner.subscribe;

export function usePublishSharedShellPresentation(
  presentation: SharedShellPresentation | null | undefined,
  priority = 0,
): void {
  const owner = useId();
  useLayoutEffect(() => {
    setSharedShellPresentation(owner, presentation, priority);
    return () => clearSharedShellPresentation(owner);
  }, [owner, presentation, priority]);
}

export function usePublishSharedShellGlobalActions(actions: ReactNode, priority = 0): void {
  const owner = useId();
  useLayoutEffect(() => {
    setSharedShellGlobalActions(owner, actions, priority);
    return () => clearSharedShellGlobalActions(owner);
  }, [owner, actions, priority]);
}

export const useSharedShellPresentation = (): SharedShellPresentation | null =>
  useStore(presentations.winner);
export const useSharedShellGlobalActions = (): ReactNode => useStore(globalActions.winner);

// The title bar's top row

const topRowItems = createRankedRegistry<ReactNode>();
const topRowLeft = createRankedRegistry<ReactNode>();

/** A changed element replaces the old one directly, so that the row never falls back in between. */
function usePublishTopRow(registry: RankedRegistry<ReactNode>, element: ReactNode): void {
  const owner = useId();
  useLayoutEffect(() => {
    if (element === null || element === undefined) registry.withdraw(owner);
    else registry.publish(owner, element);
  }, [registry, owner, element]);
  useLayoutEffect(() => () => registry.withdraw(owner), [registry, owner]);
}

export const usePublishSharedShellTopRowItems = (items: ReactNode): void =>
  usePublishTopRow(topRowItems, items);
export const usePublishSharedShellTopRowLeft = (cell: ReactNode): void =>
  usePublishTopRow(topRowLeft, cell);
export const useSharedShellTopRowItems = (): ReactNode => useStore(topRowItems.winner);
export const useSharedShellTopRowLeft = (): ReactNode => useStore(topRowLeft.winner);

// The sidebar

const sidebarSectionLabels = createKeyedRegistry<string>();
const collapsedSidebars = createKeyedRegistry<true>();
const sidebarPageSlots = createKeyedRegistry<ReactNode>();

const hasEntries = (entries: ReadonlyMap<string, unknown>): boolean => entries.size > 0;

export function useRegisterSidebarSections(enabled: boolean, label: string | null = null): void {
  useRegisteredValue(sidebarSectionLabels, enabled ? (label ?? "") : null);
}

export function useSidebarSectionsHosted(): boolean {
  return useRegistrySelection(sidebarSectionLabels, hasEntries);
}

export function useSidebarActiveSectionLabel(): string | null {
  return useRegistrySelection(
    sidebarSectionLabels,
    (labels) => [...labels.values()].filter(Boolean).at(-1) ?? null,
  );
}

export function useRegisterSidebarCollapsed(collapsed: boolean): void {
  useRegisteredValue(collapsedSidebars, collapsed || null);
}

export function useSidebarCollapsed(): boolean {
  return useRegistrySelection(collapsedSidebars, hasEntries);
}

export function setSidebarPageSlot(key: string, element?: ReactNode): void {
  setRegistryValue(sidebarPageSlots, key, element);
}

export function useSidebarPageSlot(key: string): ReactNode {
  return useRegistrySelection(sidebarPageSlots, (slots) => slots.get(key) ?? null);
}

// Page headers

const portaledHeaders = createKeyedRegistry<true>();
const pageHeaderTitles = createKeyedRegistry<string>();
const surfaceHeaderSlot = createStore<View | null>(null, { throwListenerFailures: true });

export function useRegisterPortaledHeader(portaled: boolean): void {
  useRegisteredValue(portaledHeaders, portaled || null);
}

export function usePortaledHeaderActive(): boolean {
  return useRegistrySelection(portaledHeaders, hasEntries);
}

/** Tells the shell that the page shows this title itself, so that the shell does not repeat it. */
export function useRegisterPageHeaderTitle(title: string | null | undefined): void {
  useRegisteredValue(pageHeaderTitles, normalizeTitle(title) || null);
}

export function usePageHeaderShowsTitle(title: string | null | undefined): boolean {
  return useRegistrySelection(pageHeaderTitles, (titles) =>
    [...titles.values()].includes(normalizeTitle(title)),
  );
}

/** The ref callback of the view into which a hosted surface header moves. */
export const setSurfaceHeaderSlot = surfaceHeaderSlot.set;
export const useSurfaceHeaderSlot = (): View | null => useStore(surfaceHeaderSlot);

// Hosting

const Hosted = createContext(false);

/** Marks its content as rendered inside the shared shell. */
export function SharedShellHostProvider({
  children,
}: {
  readonly children?: ReactNode;
}): ReactElement {
  return <Hosted value={true}>{children}</Hosted>;
}

export const useIsSharedShellHosted = (): boolean => useContext(Hosted);
