/**
 * Lets a button take only presses that were aimed at it. Whatever moves, covers or replaces buttons can put
 * one under a finger that is on its way to something else. So the button has to stand still for a moment
 * first, and waits as long after every other press that did something.
 */
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { GestureResponderEvent, View } from "react-native";
import { type AnchorRectangle, measureInWindow } from "./menus/windowPlace";
import { readerScrollSteps, watchReaderScroll } from "./readerScroll";

/** A press that was meant for something else can still arrive within this time. */
const WAIT_MS = 500;
const LOOK_EVERY_MS = 100;

type OnPress = (event: GestureResponderEvent) => void;

export interface AimedPress {
  readonly onPress?: OnPress;
  /** The phone has to disable the control meanwhile. In a page it only gets the mark of a disabled one. */
  readonly disabled?: true;
}

let isRequired = false;

/**
 * Protects the people who use a client: its entry calls this before it renders anything. Elsewhere, a control
 * passes on each press at once.
 */
export function requireAimedPresses(): void {
  isRequired = true;
}

/**
 * Wraps the `onPress` of a control. With a `target`, it is called only for aimed presses, where those are
 * required; another value makes the control a new one.
 */
export function useAimedPress(
  view: RefObject<View | null>,
  target: string | undefined,
  onPress: OnPress | undefined,
): AimedPress {
  const aimedAt = isRequired ? target : undefined;
  const button = useRef<AimedButton>(null);
  const [isWaiting, setWaiting] = useState(true);
  useLayoutEffect(() => {
    if (aimedAt === undefined || !view.current) return;
    const aimed = new AimedButton(view.current, isNativeBuild ? setWaiting : undefined);
    button.current = aimed;
    return () => aimed.forget();
  }, [view, aimedAt]);
  function pressIfAimed(event: GestureResponderEvent): void {
    const press = () => {
      for (const each of buttons) each.wait();
      onPress?.(event);
    };
    if (aimedAt === undefined) press();
    else button.current?.ifAimed(event, press);
  }
  return {
    onPress: onPress && pressIfAimed,
    ...(isNativeBuild && isWaiting && aimedAt !== undefined && { disabled: true }),
  };
}

const buttons = new Set<AimedButton>();
let stopLooking = () => {};

function startLooking(): void {
  const timer = setInterval(() => {
    for (const button of buttons) button.look();
  }, LOOK_EVERY_MS);
  const unwatch = watchReaderScroll();
  stopLooking = () => {
    clearInterval(timer);
    unwatch();
  };
}

class AimedButton {
  /** By the clock of the page's events. Infinite while the button waits. */
  private readyAt = Number.POSITIVE_INFINITY;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private place: AnchorRectangle | null = null;
  private scrollSteps = readerScrollSteps();

  constructor(
    private readonly view: View,
    private readonly onChange?: (isWaiting: boolean) => void,
  ) {
    if (buttons.size === 0) startLooking();
    buttons.add(this);
    this.wait();
    this.look();
  }

  forget(): void {
    clearTimeout(this.timer);
    // One that is disabled now has just got the mark from its component.
    if (!elementOf(this.view)?.matches(":disabled")) this.mark(false);
    buttons.delete(this);
    if (buttons.size === 0) stopLooking();
  }

  wait(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.mark(false), WAIT_MS);
    this.mark(true);
  }

  /** A press from before the button was ready can arrive afterwards, if the page was busy meanwhile. */
  ifAimed({ timeStamp }: GestureResponderEvent, press: () => void): void {
    this.look(() => {
      if (timeStamp >= this.readyAt) press();
    });
  }

  /** Begins the wait anew if the button has moved since the last look, unless the reader has scrolled. */
  look(onSeen?: () => void): void {
    measureInWindow(this.view, (measured) => {
      const place = isCovered(this.view, measured) ? null : measured;
      const scrollSteps = readerScrollSteps();
      if (!isSamePlace(place, this.place)) {
        this.place = place;
        if (scrollSteps === this.scrollSteps) this.wait();
      }
      this.scrollSteps = scrollSteps;
      onSeen?.();
    });
  }

  /** Only says that the button is disabled. One that really is would lose the keyboard focus. */
  private mark(isWaiting: boolean): void {
    this.readyAt = isWaiting ? Number.POSITIVE_INFINITY : (pageWindow()?.performance.now() ?? 0);
    this.onChange?.(isWaiting);
    const element = elementOf(this.view);
    if (isWaiting) element?.setAttribute("aria-disabled", "true");
    else element?.removeAttribute("aria-disabled");
  }
}

function elementOf(view: View): HTMLElement | null {
  const page = pageWindow();
  const element: unknown = view;
  return page && element instanceof page.HTMLElement ? element : null;
}

/** Whether a press on the middle of the button would reach something else. A phone app cannot tell. */
function isCovered(view: View, { x, y, width, height }: AnchorRectangle): boolean {
  const element = elementOf(view);
  const inFront = element?.ownerDocument.elementFromPoint?.(x + width / 2, y + height / 2);
  return inFront !== undefined && !element?.contains(inFront);
}

function isSamePlace(one: AnchorRectangle | null, other: AnchorRectangle | null): boolean {
  if (!one || !other) return one === other;
  const isNear = (side: keyof AnchorRectangle) => Math.abs(one[side] - other[side]) < 1;
  return isNear("x") && isNear("y") && isNear("width") && isNear("height");
}
