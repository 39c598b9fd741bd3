/** Checks every import of the product code against the table in layerTable.mjs. */
import { readdirSync, readFileSync } from "node:fs";
import { posix } from "node:path";
import { fileURLToPath } from "node:url";
import { parse } from "@babel/parser";
import { ENTRIES, LAYERS, PACKAGE_DEPENDENCIES, UI_LIBRARIES } from "./layerTable.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
/**
 * Maps each path to the index of its layer: `lib` and `platform/base64` to 0, `platform` to 1.
 */
const heights = new Map(LAYERS.flatMap((layer, height) => layer.map((path) => [path, height])));

/**
 * The rule violations of one module.
 * @param {string} file its path from the project's root, with "/"
 * @param {string} source
 * @returns {string[]}
 */
export function violationsOf(file, source) {
  const module = moduleName(file);
  // Test code may import anything.
  if (isTestCode(module)) return [];
  if (heightOf(module) === undefined) return [`${file}: no layer covers this module`];
  return importsOf(file, source).flatMap((specifier) => {
    const reason = refusal(module, importedModule(file, specifier), specifier);
    return reason ? [`${file}: "${specifier}" ${reason}`] : [];
  });
}

/**
 * Returns the end of the message for a forbidden import, or null for an allowed one. The first
 * matching rule decides.
 */
function refusal(module, target, specifier) {
  const inPackage = isInside(module, "packages");
  if (target === null) {
    // The pattern does not match plain `react`, which is therefore refused to the packages but
    // allowed in `lib`.
    const usesUi = UI_LIBRARIES.test(specifier) || (inPackage && specifier === "react");
    return usesUi && (inPackage || isInside(module, "lib")) ? "is a UI library" : null;
  }
  if (isTestCode(target)) return "is for tests only";
  const entry = ENTRIES.find((folder) => isInside(target, folder));
  if (entry && !isInside(module, entry)) return "belongs to an entry point";
  // Packages may import one another and the listed folders, but the heights below still apply.
  if (inPackage && !["packages", ...PACKAGE_DEPENDENCIES].some((path) => isInside(target, path))) {
    return "is not available to the packages";
  }
  // A folder's name stands for its index, which may have a layer of its own.
  const height = heights.get(`${target}/index`) ?? heightOf(target);
  // Importing `host` is judged by `host/index`, near the top of the table, while `host/x` has the
  // much lower layer of `host`.
  if (height === undefined) return "is in no layer";
  return height <= heightOf(module) ? null : "is in a higher layer";
}

/**
 * Walks up from the module to the first listed folder, so the longest match wins: `sync/ops/x`
 * gets the layer of `sync/ops`, not that of `sync`. The path must be relative, because the walk
 * ends at ".".
 */
function heightOf(module) {
  for (let path = module; path !== "."; path = posix.dirname(path)) {
    if (heights.has(path)) return heights.get(path);
  }
  return undefined;
}

/**
 * The slash keeps `appVersion` from counting as part of `app`.
 */
const isInside = (module, folder) => module === folder || module.startsWith(`${folder}/`);
const isTestCode = (module) => /(?:^|\/)testing(?:\/|$)|\.test$/.test(module);
/**
 * Turns `sources/host/index.ts` into `host/index`; paths in `packages/` keep their prefix, as in
 * the table.
 */
const moduleName = (path) => path.replace(/^sources\//, "").replace(/\.tsx?$/, "");

/** Null for a library. */
function importedModule(file, specifier) {
  // From `sources/ui/a.tsx`, `../lib/b` becomes `lib/b`.
  if (specifier.startsWith(".")) return moduleName(posix.join(posix.dirname(file), specifier));
  // Has to come before the general case, which would turn these paths into `packages/zoda/`.
  if (specifier.startsWith("@zanvo/zoda/"))
    return moduleName(specifier.replace("@zanvo/zoda/", ""));
  return specifier.startsWith("@zanvo/") ? specifier.replace("@zanvo", "packages") : null;
}

/** Imports, re-exports, `import()` and `require()`, at any depth. */
function importsOf(file, source) {
  const imports = [];
  const visit = (node) => {
    const specifier = specifierOf(node);
    // A computed specifier has no fixed value and is skipped.
    if (specifier?.type === "StringLiteral") imports.push(specifier.value);
    // `flat` treats single children and lists of them alike, so new kinds of syntax need no code
    // here.
    for (const child of Object.values(node).flat()) {
      if (typeof child?.type === "string") visit(child);
    }
  };
  visit(
    parse(source, {
      sourceType: "module",
      createImportExpressions: true,
      attachComment: false,
      plugins: [
        ["typescript", { dts: file.endsWith(".d.ts") }],
        ...(file.endsWith("x") ? ["jsx"] : []),
      ],
    }).program,
  );
  return imports;
}

function specifierOf(node) {
  if (node.type === "TSImportType") return node.argument;
  if (node.type === "CallExpression")
    return node.callee.name === "require" ? node.arguments[0] : null;
  // Covers imports, re-exports and also `import()`, which `createImportExpressions` turns into a
  // node with a `source`. Other nodes have none.
  return node.source;
}

// Only when run as a command, so that importing `violationsOf` does not scan the project.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const violations = ["sources", "packages"]
    .flatMap((folder) =>
      readdirSync(`${root}/${folder}`, { recursive: true, encoding: "utf8" }).map(
        (path) => `${folder}/${path.replaceAll("\\", "/")}`,
      ),
    )
    .filter((file) => /\.tsx?$/.test(file) && !file.includes("/node_modules/"))
    .flatMap((file) => violationsOf(file, readFileSync(`${root}/${file}`, "utf8")));
  for (const violation of violations) console.error(violation);
  if (violations.length > 0) {
    console.error(
      "The layers are listed in tools/layerTable.mjs and explained in sources/README.md.",
    );
    process.exitCode = 1;
  }
}
