import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "vite";
import { bundlerDefines, viteResolve } from "./viteResolve.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

/** @satisfies {import("vite").InlineConfig} */
const tree = {
  root,
  configFile: false,
  publicDir: false,
  logLevel: /** @type {const} */ ("error"),
  resolve: viteResolve(false),
};

/**
 * The tools find the tree by where they stand, so a bundle loads them from there.
 * @type {import("vite").Plugin}
 */
const toolsStayInPlace = {
  name: "tools-stay-in-place",
  enforce: "pre",
  resolveId(source, importer) {
    const id = importer && source.startsWith(".") && new URL(source, pathToFileURL(importer)).href;
    return id && /\/tools\/\w+\.mjs$/.test(id) ? { id, external: true } : null;
  },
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
    ...tree,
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

/**
 * Bundles one of the tree's modules, as the browser has it, into a page of its own. Its exports are there
 * under one global name.
 * @param {string} path from the tree's root
 * @param {string} name
 * @param {Record<string, string>} settings of the build
 * @returns {Promise<string>} the page's HTML
 */
export async function bundlePage(path, name, settings) {
  const environment = Object.entries({ ...settings, NODE_ENV: "production" });
  const defines = environment.map(([key, value]) => [`process.env.${key}`, JSON.stringify(value)]);
  const [{ output }] = /** @type {import("vite").Rolldown.RolldownOutput[]} */ (
    await build({
      ...tree,
      define: {
        ...bundlerDefines,
        ...Object.fromEntries(defines),
        "process.env": "{}",
        global: "globalThis",
      },
      // The page gets React's production build, also when a test bundles it.
      oxc: { jsx: { development: false } },
      build: {
        write: false,
        minify: false,
        lib: { entry: `${root}${path}`, formats: ["iife"], name },
        rolldownOptions: { shimMissingExports: true, moduleTypes: { ".js": "jsx" } },
      },
    })
  );
  const script = output[0].code.replaceAll("</script", "<\\/script");
  return `<!doctype html><meta charset="utf-8"><title>${name}</title><script>${script}</script>`;
}
