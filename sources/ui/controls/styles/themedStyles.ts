import type { StyleSheet } from "react-native";
import { getActiveZodaThemeName, type ZodaThemeName } from "../../theme/zodaTheme";

/**
 * A module's style sheet whose colours follow the theme: `make` reads them from `ZODA_THEME`. It runs at the
 * first read and again at the first read after the theme has switched between dark and light; in between,
 * every read gives the same records.
 *
 * The sheet tells nobody of a switch. A component that reads it while drawing also asks for the theme, with
 * `useZodaTheme` or `useActiveZodaTheme`.
 */
export function themedStyles<Sheet extends StyleSheet.NamedStyles<Sheet>>(
  make: () => Sheet & StyleSheet.NamedStyles<Sheet>,
): Readonly<Sheet> {
  let built: { readonly theme: ZodaThemeName; readonly sheet: Sheet } | null = null;

  function current(): Sheet {
    const theme = getActiveZodaThemeName();
    // Kept only once it is made: a failed read must not leave the other theme's sheet under this name.
    if (built?.theme !== theme) built = { theme, sheet: make() };
    return built.sheet;
  }

  return new Proxy({} as Sheet, {
    get: (_, name) => Reflect.get(current(), name),
    ownKeys: () => Reflect.ownKeys(current()),
    getOwnPropertyDescriptor(_, name) {
      const property = Reflect.getOwnPropertyDescriptor(current(), name);
      // A proxy may not call a property fixed that its target lacks, and sheets come frozen.
      return property && { ...property, configurable: true };
    },
  });
}
