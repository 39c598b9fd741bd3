/**
 * Keyboard focus and Escape handling for all overlays and modals in a browser. On the phone,
 * native modals do this themselves and this module does nothing.
 *
 * - `useDialogFocusBoundary` moves the focus into a panel, traps Tab there, and restores the focus.
 * - Escape goes only to the overlay opened last. If that one cannot be closed, the key is swallowed.
 * - Inline popups without a panel of their own (a menu, a list of suggestions) receive Escape with
 *   `useOverlayAboveDialogs`.
 */
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { createContext, useContext, useEffect, useEffectEvent, useMemo } from "react";
import type { View, ViewStyle } from "react-native";

/**
 * True while a blocking status screen covers the screen that opened an overlay. The overlay keeps
 * its state, but is hidden and leaves the keyboard alone until the screen is uncovered.
 */
export const ScreenCoveredContext = createContext(false);

interface Opening {
  readonly order: number;
  readonly panel: HTMLElement | null;
  readonly onEscape: () => void;
}

const openings = new Set<Opening>();
let openingCount = 0;

/**
 * A number that increases with each opening. It is assigned during render, where parents come
 * before children, so a nested overlay is on top even if both open at once.
 */
export function useOpeningOrder(open: boolean): number {
  return useMemo(() => {
    if (!open) return 0;
    openingCount += 1;
    return openingCount;
  }, [open]);
}

export interface DialogFocus {
  readonly visible: boolean;
  /** False while another layer of the same host covers this one. */
  readonly active: boolean;
  readonly panel: View | null;
  /** Called on Escape. */
  readonly dismiss?: () => void;
}

export function useDialogFocusBoundary({ visible, active, panel, dismiss }: DialogFocus): void {
  const order = useOpeningOrder(visible);
  // Read during render, because a field in the panel may take the focus on mount.
  const focusedBefore = useMemo(() => (visible ? focusedElement() : null), [visible]);
  const onEscape = useEffectEvent(() => dismiss?.());
  const isCovered = useContext(ScreenCoveredContext);

  useEffect(() => {
    if (isNativeBuild || !visible || !active || isCovered || !panel) return;
    const container = panel as unknown as HTMLElement;
    openedFrom.set(container, focusedBefore);
    const close = open({ order, panel: container, onEscape: () => onEscape() });
    const isOnTop = topmostPanel() === container;
    if (isOnTop && !container.contains(document.activeElement)) takeFocus(container);
    return () => {
      close();
      const focused = focusedElement();
      // If the focus was moved elsewhere on purpose, leave it there.
      if (focused && !container.contains(focused)) return;
      const next = stillThere(focusedBefore) ?? topmostPanel();
      if (next) takeFocus(next);
    };
  }, [visible, active, isCovered, panel, order, focusedBefore]);
}

export function useOverlayAboveDialogs(shown: boolean, dismiss?: () => void): void {
  const order = useOpeningOrder(shown);
  const onEscape = useEffectEvent(() => dismiss?.());
  const isCovered = useContext(ScreenCoveredContext);

  useEffect(() => {
    if (isNativeBuild || !shown || isCovered) return;
    return open({ order, panel: null, onEscape: () => onEscape() });
  }, [shown, isCovered, order]);
}

/**
 * Hides the focus ring on a panel, which is focused on opening only so that Tab starts inside it.
 */
export const panelFocusStyle: ViewStyle = isNativeBuild ? {} : ({ outlineStyle: "none" } as object);

function open(opening: Opening): () => void {
  if (openings.size === 0) {
    // Use the capture phase, because text fields stop their key events from bubbling.
    document.addEventListener("keydown", onKeyDown, true);
    document.addEventListener("focusin", onFocusIn);
  }
  openings.add(opening);
  return () => {
    openings.delete(opening);
    if (openings.size > 0) return;
    document.removeEventListener("keydown", onKeyDown, true);
    document.removeEventListener("focusin", onFocusIn);
  };
}

function topmost(counts: (opening: Opening) => boolean = () => true): Opening | undefined {
  let top: Opening | undefined;
  for (const opening of openings) {
    if (counts(opening) && (!top || opening.order > top.order)) top = opening;
  }
  return top;
}

const topmostPanel = (): HTMLElement | null =>
  topmost(({ panel }) => panel !== null)?.panel ?? null;

function onKeyDown(event: KeyboardEvent): void {
  // An input method needs Tab and Escape while it is composing.
  if (event.isComposing) return;
  const panel = topmostPanel();
  if (panel) containDialogTab(event, panel);
  if (event.key !== "Escape") return;
  event.preventDefault();
  event.stopPropagation();
  if (!event.repeat) topmost()?.onEscape();
}

/** Catches focus that enters the page from the browser's own toolbars. */
function onFocusIn({ target }: FocusEvent): void {
  const panel = topmostPanel();
  if (!panel || !(target instanceof Node) || panel.contains(target)) return;
  if (!focusIsInNewerDialog(target, panel)) takeFocus(panel);
}

function takeFocus(element: HTMLElement): void {
  element.focus({ preventScroll: true });
}

function focusedElement(): HTMLElement | null {
  if (isNativeBuild || typeof document === "undefined") return null;
  const focused = document.activeElement;
  return focused instanceof HTMLElement && focused !== document.body ? focused : null;
}

/** For each panel, the element that had the focus when it opened. */
const openedFrom = new WeakMap<Node, HTMLElement | null>();

/**
 * The element if it is still mounted, otherwise the opener of the panel it was in. This covers a
 * menu item that opens a dialog and closes its menu.
 */
function stillThere(element: HTMLElement | null): HTMLElement | null {
  if (!element || element.isConnected) return element;
  for (let node: Node | null = element; node; node = node.parentNode) {
    const before = openedFrom.get(node);
    if (before) return stillThere(before);
  }
  return null;
}

const FOCUSABLE = "button, input, select, textarea, a[href], [tabindex]";
const HIDDEN = '[hidden], [aria-hidden="true"]';

/** What Tab reaches inside a container, in document order. */
export function dialogFocusTargets(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled, input[type="hidden"]') &&
      !element.closest(HIDDEN) &&
      element.checkVisibility?.({ visibilityProperty: true }) !== false,
  );
}

/** Makes Tab cycle inside a container. */
export function containDialogTab(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== "Tab") return;
  const targets = dialogFocusTargets(container);
  const first = targets[0];
  const last = targets.at(-1);
  const focused = document.activeElement;
  const isInside = focused !== container && container.contains(focused);
  if (first && isInside && focused !== (event.shiftKey ? first : last)) return;
  event.preventDefault();
  ((event.shiftKey ? last : first) ?? container).focus();
}

/** A popover may have neither a role nor `aria-modal`, so its layer has its own attribute. */
const DIALOG = '[role="dialog"], [aria-modal="true"], [data-modal-layer]';

/** Whether the target is in another dialog that was added to the page after the given one. */
export function focusIsInNewerDialog(target: unknown, dialog: Element): boolean {
  const other = target instanceof Element ? target.closest(DIALOG) : null;
  if (!other || other.contains(dialog) || dialog.contains(other)) return false;
  return (dialog.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
}
