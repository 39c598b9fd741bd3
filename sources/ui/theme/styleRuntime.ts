import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";

/**
 * The style runtime: named themes, one of which is current, configured once at start-up.
 * `zodaTheme` tracks its active palette separately, and `zodaThemePreference` keeps the two in
 * sync.
 */
export interface StyleRuntimeTheme {
  readonly colors: {
    readonly text: string;
    readonly textSecondary: string;
    readonly textLink: string;
    readonly surface: string;
    readonly surfaceHigh: string;
    readonly surfacePressed: string;
    readonly divider: string;
    readonly warning: string;
    readonly warningCritical: string;
    readonly groupped: { readonly background: string };
    readonly status: { readonly error: string };
    readonly button: Readonly<
      Record<"primary" | "secondary", { readonly background: string; readonly tint: string }>
    >;
    readonly radio: { readonly active: string; readonly inactive: string; readonly dot: string };
  };
}

export interface StyleRuntimeConfiguration {
  readonly themes: Readonly<Record<string, StyleRuntimeTheme>>;
  /** The smallest window width of each size name. */
  readonly breakpoints: Readonly<Record<string, number>>;
  readonly initialTheme: string;
}

let configuration: StyleRuntimeConfiguration | null = null;
const current = createStore<string | null>(null);

export function configureStyleRuntime(next: StyleRuntimeConfiguration): void {
  configuration = next;
  switchStyleRuntimeTheme(next.initialTheme);
}

/** Null until the runtime is configured. */
export function styleRuntimeThemeName(): string | null {
  return current.getSnapshot();
}

export function switchStyleRuntimeTheme(name: string): void {
  if (!configuration || !Object.hasOwn(configuration.themes, name)) {
    throw new Error(`The style runtime has no theme "${name}".`);
  }
  current.set(name);
}

/** The current theme. Re-renders the component when it changes. */
export function useStyleRuntimeTheme(): StyleRuntimeTheme | null {
  const name = useStore(current);
  return (name !== null && configuration?.themes[name]) || null;
}
