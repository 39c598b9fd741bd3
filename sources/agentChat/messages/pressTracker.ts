/** Follows one touch to tell a still long press from a drag or a second finger. */

interface TouchPoint {
  readonly pageX?: number;
  readonly pageY?: number;
}

export interface TrackedTouch extends TouchPoint {
  readonly touches?: ArrayLike<TouchPoint>;
  readonly changedTouches?: ArrayLike<TouchPoint>;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

const TAP_SLOP = 8;

export class PressTracker {
  private origin: Point | null = null;
  private hasMoved = false;
  /** Set by an action that handled the current touch itself; cleared when the touch ends. */
  isTapConsumed = false;

  get isHeldStill(): boolean {
    return this.origin !== null && !this.hasMoved;
  }

  start(touch: TrackedTouch): void {
    this.origin = singlePoint(touch);
    this.hasMoved = this.origin === null;
  }

  move(touch: TrackedTouch): void {
    if (!this.origin) return;
    const point = singlePoint(touch);
    if (!point) this.cancel();
    else if (Math.hypot(point.x - this.origin.x, point.y - this.origin.y) > TAP_SLOP) {
      this.hasMoved = true;
    }
  }

  end(): void {
    this.origin = null;
    this.isTapConsumed = false;
  }

  cancel(): void {
    this.origin = null;
    this.hasMoved = true;
  }
}

function singlePoint(touch: TrackedTouch): Point | null {
  const { touches = [], changedTouches = [] } = touch;
  if (touches.length > 1 || changedTouches.length > 1) return null;
  for (const candidate of [touch, touches[0], changedTouches[0]]) {
    const { pageX: x = Number.NaN, pageY: y = Number.NaN } = candidate ?? {};
    if (Number.isFinite(x) && Number.isFinite(y)) return { x, y };
  }
  return null;
}
