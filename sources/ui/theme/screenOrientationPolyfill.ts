interface PageWindow {
  readonly screen?: { orientation?: { readonly type?: unknown } };
  /** The legacy angle, in browsers without `screen.orientation`. */
  readonly orientation?: unknown;
  readonly innerWidth: number;
  readonly innerHeight: number;
}

/**
 * Some web views lack `screen.orientation`, which libraries read without checking. Does nothing on
 * the phone, which has no `window.screen`.
 */
export function installScreenOrientationPolyfill(): void {
  const page = (globalThis as { window?: PageWindow }).window;
  const screen = page?.screen;
  if (!page || !screen || typeof screen.orientation?.type === "string") return;

  const legacyAngle = (): number | null =>
    typeof page.orientation === "number" ? page.orientation : null;
  const orientation = {
    get type() {
      const angle = legacyAngle();
      const portrait =
        angle === null ? page.innerHeight >= page.innerWidth : Math.abs(angle) !== 90;
      return portrait ? "portrait-primary" : "landscape-primary";
    },
    get angle() {
      return legacyAngle() ?? 0;
    },
    onchange: null,
    addEventListener() {},
    removeEventListener() {},
    dispatchEvent: () => false,
    lock: async () => undefined,
    unlock() {},
  };

  try {
    Object.defineProperty(screen, "orientation", {
      value: orientation,
      configurable: true,
      enumerable: true,
    });
  } catch {
    try {
      screen.orientation = orientation;
    } catch {
      // The screen object is sealed, so leave it as it is.
    }
  }
}

installScreenOrientationPolyfill();
