import { defineConfig } from "vitest/config";
import { bundlerDefines, inlinedPackages, viteResolve } from "../tools/viteResolve.mjs";

/** The tests run in Node, beside the local platform, and drive the built client. */
export default defineConfig({
  resolve: viteResolve(false),
  define: bundlerDefines,
  test: {
    name: "browser",
    environment: "node",
    include: ["tests/{browser,phone}/**/*.test.ts"],
    server: { deps: { inline: inlinedPackages } },
    // The built client has one fixed platform address, so test files cannot run in parallel.
    fileParallelism: false,
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
