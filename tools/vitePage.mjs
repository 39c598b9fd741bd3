import { fileURLToPath } from "node:url";
import { bundlerDefines, viteResolve } from "./viteResolve.mjs";

/** @param {string} relative from the project's root */
export const projectPath = (relative) => fileURLToPath(new URL(`../${relative}`, import.meta.url));

/**
 * Vite's configuration for a page that is built from the client's modules.
 * @param {string} folder holds the page's index.html
 * @param {{ settings?: Record<string, string | undefined>, development?: boolean }} options
 * @returns {import("vite").InlineConfig}
 */
export function pageConfig(folder, { settings = {}, development = true } = {}) {
  const resolve = viteResolve(false);
  const mode = development ? "development" : "production";
  // React Native's packages are written for Metro: JSX in .js files, and types imported as values.
  const metroSyntax = {
    moduleTypes: /** @type {const} */ ({ ".js": "jsx" }),
    shimMissingExports: true,
  };
  return {
    root: projectPath(folder),
    publicDir: projectPath("public"),
    cacheDir: projectPath(`build/vite-cache/${folder.replaceAll("/", "-")}`),
    configFile: false,
    logLevel: "warn",
    mode,
    resolve,
    define: {
      ...bundlerDefines,
      __DEV__: String(development),
      global: "globalThis",
      "process.env.NODE_ENV": JSON.stringify(mode),
      "process.env": JSON.stringify({ ...settings, NODE_ENV: mode, EXPO_OS: "web" }),
    },
    optimizeDeps: {
      rolldownOptions: {
        ...metroSyntax,
        resolve: { extensions: resolve.extensions },
        transform: { define: { global: "globalThis" } },
      },
    },
    oxc: { jsx: { runtime: "automatic", development } },
    build: {
      rolldownOptions: { ...metroSyntax, onLog },
      minify: !development,
      chunkSizeWarningLimit: 4000,
    },
  };
}

/** @type {NonNullable<import("vite").Rolldown.InputOptions["onLog"]>} */
function onLog(level, log, write) {
  // React Native's and Expo's packages cause many warnings about code that never runs in a page.
  const isExpected = level === "warn" && /node_modules\/(?:@?expo|react-native)/.test(log.message);
  if (!isExpected) write(level, log);
}
