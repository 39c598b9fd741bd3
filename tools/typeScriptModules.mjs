import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "vite";
import { bundlerDefines, viteResolve } from "./viteResolve.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

/**
 * Loads one of the tree's TypeScript modules into Node, with everything it imports in one bundle: many
 * packages of the client cannot be loaded by Node itself.
 * @param {string} path from the tree's root
 * @returns {Promise<Record<string, any>>}
 */
export async function loadTypeScript(path) {
  const name = path.replace(/\.ts$/, "").replaceAll("/", "-");
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: "error",
    resolve: viteResolve(false),
    define: bundlerDefines,
    ssr: { noExternal: true, external: ["ws", "werift", "libsodium-wrappers-sumo"] },
    build: {
      ssr: `${root}${path}`,
      outDir: "build/node",
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: `${name}.mjs` } },
    },
  });
  return import(pathToFileURL(`${root}build/node/${name}.mjs`).href);
}
