interface PageWindow {
  readonly screen?: { orientation?: { readonly type?: unknown } };
  /** The angle of browsers without an orientation object. */
  readonly orientation?: unknown;
  readonly innerWidth: number;
  readonly innerHeight: number;
}

/**
 * Some web views have a screen without an orientation object, which libraries read unasked. On the phone
 * the window has no screen and nothing happens.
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
      // The screen is sealed; whoever reads the orientation finds what the browser has.
    }
  }
}

installScreenOrientationPolyfill();
