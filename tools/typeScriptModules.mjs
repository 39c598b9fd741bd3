import { createServer } from "vite";
import { bundlerDefines, inlinedPackages, viteResolve } from "./viteResolve.mjs";

/**
 * Loads the tree's TypeScript modules into Node. Call `close` when the work is over.
 * @returns {Promise<{ load(path: string): Promise<Record<string, any>>, close(): Promise<void> }>}
 */
export async function openTypeScriptModules() {
  const server = await createServer({
    configFile: false,
    appType: "custom",
    logLevel: "error",
    server: { middlewareMode: true, hmr: false, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    resolve: viteResolve(false),
    define: bundlerDefines,
    ssr: { noExternal: inlinedPackages, resolve: { conditions: ["browser", "module"] } },
  });
  return { load: (path) => server.ssrLoadModule(path), close: () => server.close() };
}
