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
 * Keeps tools/*.mjs out of bundles, because they find the project root from their own path.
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
 * Bundles a TypeScript module with all its imports and loads it, because Node cannot load many of
 * the client's packages directly.
 * @param {string} path relative to the project root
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
 * Bundles a module for the browser into an HTML page that exposes its exports as the global `name`.
 * @param {string} path relative to the project root
 * @param {string} name
 * @param {Record<string, string>} settings the build settings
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
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${name}</title><script>${script}</script>`;
}
