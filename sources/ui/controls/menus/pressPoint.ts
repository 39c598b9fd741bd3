/*
 * Finds where a press happened from whatever the event offers. Client coordinates come first, then
 * page coordinates, then a location inside the element added to its corner, then the element's
 * centre, and at last 0, 0.
 */
import { isFiniteNumber, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

export interface PressPoint {
  readonly x: number;
  readonly y: number;
}

type PressedBox = Partial<Record<"left" | "top" | "width" | "height", number>>;

/**
 * The window coordinates of a press, for opening a menu there. Platforms report them in different
 * fields; the fallback is the centre of the pressed element.
 */
export function pressPoint(event: unknown, element?: unknown): PressPoint {
  const press = isRecord(event) ? event : {};
  const native = isRecord(press.nativeEvent) ? press.nativeEvent : {};
  const touches = [native.changedTouches, native.touches, press.changedTouches, press.touches];
  // `changedTouches` goes first because `touches` no longer holds a finger that has been lifted.
  const touch = touches.map((list) => (list as ArrayLike<unknown> | undefined)?.[0]).find(isRecord);
  // The kind of coordinate outranks the source: a touch's `clientX` beats the event's own `pageX`.
  const sources = [press, native, ...(touch ? [touch] : [])];

  const box = boundingBox(element);
  return (
    pointOf(sources, "clientX", "clientY") ??
    pointOf(sources, "pageX", "pageY") ??
    (box && (within(box, pointOf(sources, "locationX", "locationY")) ?? middle(box))) ?? {
      x: 0,
      y: 0,
    }
  );
}

/**
 * Both numbers must be finite and from the same source, so a point never mixes two of them.
 */
function pointOf(
  sources: readonly UnknownRecord[],
  xName: string,
  yName: string,
): PressPoint | undefined {
  for (const { [xName]: x, [yName]: y } of sources) {
    if (isFiniteNumber(x) && isFiniteNumber(y)) return { x, y };
  }
  return undefined;
}

type PlacedBox = PressedBox & { readonly left: number; readonly top: number };

/**
 * Needs a finite corner only; the size may be missing, which `middle` checks for itself.
 */
function boundingBox(element: unknown): PlacedBox | undefined {
  const measured = element as { getBoundingClientRect?: () => PressedBox } | null | undefined;
  const box = measured?.getBoundingClientRect?.();
  return box && isFiniteNumber(box.left) && isFiniteNumber(box.top)
    ? { left: box.left, top: box.top, width: box.width, height: box.height }
    : undefined;
}

function within({ left, top }: PlacedBox, point: PressPoint | undefined): PressPoint | undefined {
  return point && { x: left + point.x, y: top + point.y };
}

function middle({ left, top, width, height }: PlacedBox): PressPoint | undefined {
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return undefined;
  return { x: left + width / 2, y: top + height / 2 };
}
