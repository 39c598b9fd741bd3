import { fileURLToPath } from "node:url";
import { createServer } from "vite";
import { bundlerDefines, viteResolve } from "./viteResolve.mjs";

/** @param {string} relative */
const path = (relative) => fileURLToPath(new URL(relative, import.meta.url));

/**
 * Serves the page of all controls.
 * @param {number} port 0 takes any that is free
 * @param {{ watch?: boolean }} options with `watch`, an open page follows every change of its files
 */
export async function serveControlsPage(port, { watch = true } = {}) {
  const resolve = viteResolve(false);
  const server = await createServer({
    root: path("../dev/controls"),
    publicDir: path("../public"),
    cacheDir: path("../build/controls-page"),
    configFile: false,
    logLevel: "warn",
    resolve,
    define: { ...bundlerDefines, "process.env": "{}" },
    // The packages of the phone's world are written for its own bundler.
    optimizeDeps: {
      rolldownOptions: {
        resolve: { extensions: resolve.extensions },
        moduleTypes: { ".js": "jsx" },
        transform: { define: { global: "globalThis" } },
        // They import types as if they were values.
        shimMissingExports: true,
      },
    },
    server: {
      host: "127.0.0.1",
      port,
      strictPort: port !== 0,
      hmr: watch,
      watch: watch ? undefined : null,
    },
  });
  await server.listen();
  return server;
}
