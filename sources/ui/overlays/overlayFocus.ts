import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useEffect, useEffectEvent, useMemo } from "react";
import type { View, ViewStyle } from "react-native";

/**
 * Who has the keyboard while something lies over the page, decided here for every overlay and modal. The
 * phone's own modals see to it there, and nothing in this module does anything.
 *
 * - `useDialogFocusBoundary` takes the focus into a panel, keeps Tab inside, and gives the focus back.
 * - Escape asks the overlay opened last to close, and no other. One that may not be closed keeps it from
 *   those beneath.
 * - What opens in place rather than in a panel of its own (a menu, a list of suggestions) takes Escape with
 *   `useOverlayAboveDialogs`.
 */

interface Opening {
  readonly order: number;
  readonly panel: HTMLElement | null;
  readonly onEscape: () => void;
}

const openings = new Set<Opening>();
let openingCount = 0;

/**
 * Grows with every opening. It is counted while drawing, where a parent comes before its children: so what
 * stands inside an overlay lies above it also when both open at once.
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
  /** False for a layer that waits beneath another one of its host. */
  readonly active: boolean;
  readonly panel: View | null;
  /** Asked by Escape. */
  readonly dismiss?: () => void;
}

export function useDialogFocusBoundary({ visible, active, panel, dismiss }: DialogFocus): void {
  const order = useOpeningOrder(visible);
  // Read before the panel is drawn, since a field in it may take the focus as it appears.
  const focusedBefore = useMemo(() => (visible ? focusedElement() : null), [visible]);
  const onEscape = useEffectEvent(() => dismiss?.());

  useEffect(() => {
    if (isNativeBuild || !visible || !active || !panel) return;
    const container = panel as unknown as HTMLElement;
    openedFrom.set(container, focusedBefore);
    const close = open({ order, panel: container, onEscape: () => onEscape() });
    const isOnTop = topmostPanel() === container;
    if (isOnTop && !container.contains(document.activeElement)) takeFocus(container);
    return () => {
      close();
      const focused = focusedElement();
      // Whoever moved the focus elsewhere meanwhile meant it.
      if (focused && !container.contains(focused)) return;
      const next = stillThere(focusedBefore) ?? topmostPanel();
      if (next) takeFocus(next);
    };
  }, [visible, active, panel, order, focusedBefore]);
}

export function useOverlayAboveDialogs(shown: boolean, dismiss?: () => void): void {
  const order = useOpeningOrder(shown);
  const onEscape = useEffectEvent(() => dismiss?.());

  useEffect(() => {
    if (isNativeBuild || !shown) return;
    return open({ order, panel: null, onEscape: () => onEscape() });
  }, [shown, order]);
}

/**
 * For a panel: it takes the focus as it opens, so that the next Tab is inside, and that alone is no mark to
 * show.
 */
export const panelFocusStyle: ViewStyle = isNativeBuild ? {} : ({ outlineStyle: "none" } as object);

function open(opening: Opening): () => void {
  if (openings.size === 0) {
    // Text fields keep their keys to themselves, so the keys are met on the way down.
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
  // An input method uses both keys for itself.
  if (event.isComposing) return;
  const panel = topmostPanel();
  if (panel) containDialogTab(event, panel);
  if (event.key !== "Escape") return;
  event.preventDefault();
  event.stopPropagation();
  if (!event.repeat) topmost()?.onEscape();
}

/** The focus can also come in from the browser's own bars. */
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

/** By panel, what had the focus when it opened. */
const openedFrom = new WeakMap<Node, HTMLElement | null>();

/**
 * The element itself, or where its panel was opened from when it is gone together with that: a menu's entry
 * opens a dialog and closes the menu.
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
      !element.matches(':disabled, [aria-disabled="true"], input[type="hidden"]') &&
      !element.closest(HIDDEN) &&
      element.checkVisibility?.({ visibilityProperty: true }) !== false,
  );
}

/** Lets Tab go round inside a container. */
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

/** A popover may have neither role nor modal mark, so its layer carries a mark of its own. */
const DIALOG = '[role="dialog"], [aria-modal="true"], [data-modal-layer]';

/** The target stands in another dialog that was added to the page after the given one. */
export function focusIsInNewerDialog(target: unknown, dialog: Element): boolean {
  const other = target instanceof Element ? target.closest(DIALOG) : null;
  if (!other || other.contains(dialog) || dialog.contains(other)) return false;
  return (dialog.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
}
