import type { StyleSheet } from "react-native";
import { getActiveZodaThemeName, type ZodaThemeName } from "../../theme/zodaTheme";

/**
 * A module-level style sheet whose colours follow the theme; `make` reads them from `ZODA_THEME`.
 * It is built on the first read, and again on the first read after a switch between dark and light.
 * It does not trigger a re-render, so a component that uses it must also call `useZodaTheme` or
 * `useActiveZodaTheme`.
 */
export function themedStyles<Sheet extends StyleSheet.NamedStyles<Sheet>>(
  make: () => Sheet & StyleSheet.NamedStyles<Sheet>,
): Readonly<Sheet> {
  let built: { readonly theme: ZodaThemeName; readonly sheet: Sheet } | null = null;

  function current(): Sheet {
    const theme = getActiveZodaThemeName();
    // Assign only after `make` succeeds, so that a throw cannot leave the old sheet under the new
    // theme.
    if (built?.theme !== theme) built = { theme, sheet: make() };
    return built.sheet;
  }

  return new Proxy({} as Sheet, {
    get: (_, name) => Reflect.get(current(), name),
    ownKeys: () => Reflect.ownKeys(current()),
    getOwnPropertyDescriptor(_, name) {
      const property = Reflect.getOwnPropertyDescriptor(current(), name);
      // Sheets are frozen, but a proxy may not report a non-configurable property that its target
      // lacks.
      return property && { ...property, configurable: true };
    },
  });
}
