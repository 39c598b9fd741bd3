import { fileURLToPath } from "node:url";

/** @param {string} relative */
const path = (relative) => fileURLToPath(new URL(relative, import.meta.url));
const endings = [".ts", ".tsx", ".mjs", ".js", ".jsx", ".json"];

/**
 * How modules are found outside the phone's own bundler. A facility that has a form for tests is found
 * in that form first when `preferMemory` is set; every other one as the browser has it.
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

/** What the phone's bundler defines for every module. */
export const bundlerDefines = { __DEV__: "true", "process.env.EXPO_OS": '"web"' };

/** Packages that ship modules Node itself cannot load. */
export const inlinedPackages = [/react-native/, /expo/, /lucide/];
