import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "vite";
import { bundlerDefines, viteResolve } from "./viteResolve.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

/**
 * The tools find the tree by where they stand, so a bundle loads them from there.
 * @type {import("vite").Plugin}
 */
const toolsStayInPlace = {
  name: "tools-stay-in-place",
  enforce: "pre",
  resolveId: (source, importer) =>
    importer && /\/tools\/\w+\.mjs$/.test(source)
      ? { id: new URL(source, pathToFileURL(importer)).href, external: true }
      : null,
};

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
    plugins: [toolsStayInPlace],
    ssr: {
      noExternal: true,
      external: ["ws", "werift", "libsodium-wrappers-sumo", "playwright-core"],
    },
    build: {
      ssr: `${root}${path}`,
      outDir: "build/node",
      emptyOutDir: false,
      rolldownOptions: {
        shimMissingExports: true,
        // The icon fonts' package has JSX in its .js files.
        moduleTypes: { ".js": "jsx" },
        output: { entryFileNames: `${name}.mjs` },
      },
    },
  });
  return import(pathToFileURL(`${root}build/node/${name}.mjs`).href);
}
