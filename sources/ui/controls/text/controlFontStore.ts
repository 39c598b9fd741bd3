import { createStore } from "@zanvo/zoda/lib/store";

/** The family under which the control font is registered with the platform. */
export const CONTROL_NATIVE_FONT = "ZanvoControlsInter500";

export interface ControlFontStore {
  /** Once true it stays true. */
  loaded(): boolean;
  /** Notifies the listener when the font has loaded. */
  subscribe(listener: () => void): () => void;
  /** Never rejects. After a failure the next call tries again. */
  load(): Promise<void>;
}

export function createControlFontStore(startLoading: () => Promise<unknown>): ControlFontStore {
  const loaded = createStore(false);
  let attempt: Promise<void> | null = null;

  function tryLoading(): Promise<void> {
    return new Promise((resolve) => resolve(startLoading())).then(
      () => loaded.set(true),
      (error) => {
        attempt = null;
        console.warn(
          "[fonts] Inter500 unavailable; retaining the existing native fallback.",
          error,
        );
      },
    );
  }

  return {
    loaded: loaded.getSnapshot,
    subscribe: loaded.subscribe,
    load() {
      attempt ??= tryLoading();
      return attempt;
    },
  };
}
