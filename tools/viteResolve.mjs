import { fileURLToPath } from "node:url";

/** @param {string} relative */
const path = (relative) => fileURLToPath(new URL(relative, import.meta.url));
const endings = [".ts", ".tsx", ".mjs", ".js", ".jsx", ".json"];

/**
 * Module resolution for Vite. With `preferMemory`, a facility resolves to its `.memory` form if it
 * has one; otherwise it resolves as in a browser.
 * @param {boolean} preferMemory
 */
export function viteResolve(preferMemory) {
  return {
    alias: [
      { find: /^react-native$/, replacement: "react-native-web" },
      { find: /^@zanvo\/zoda\/(.*)$/, replacement: `${path("../sources")}/$1` },
      { find: /^@zanvo\/(sync|signaling)$/, replacement: `${path("../packages")}/$1/src/index.ts` },
    ],
    extensions: [
      ...(preferMemory ? [".memory.ts"] : []),
      ...endings.map((ending) => `.web${ending}`),
      ...endings,
    ],
    mainFields: ["browser", "module", "main"],
  };
}

/** The globals that Metro defines for every module. */
export const bundlerDefines = { __DEV__: "true", "process.env.EXPO_OS": '"web"' };

/** Packages that ship modules Node itself cannot load. */
export const inlinedPackages = [/react-native/, /expo/, /lucide/];
