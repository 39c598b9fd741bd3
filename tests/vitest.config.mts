import { defineConfig } from "vitest/config";
import { bundlerDefines, inlinedPackages, viteResolve } from "../tools/viteResolve.mjs";

/** The phone's bundles have the local platform's port built in, so their test files take turns. */
const FIXED_PORT = [
  "tests/phone/**/*.test.ts",
  "tests/browser/{startup,mobileUi,npmStart}.test.ts",
];

/** These tests run in Node next to the local platform, and drive the built client. */
export default defineConfig({
  resolve: viteResolve(false),
  define: bundlerDefines,
  test: {
    environment: "node",
    server: { deps: { inline: inlinedPackages } },
    testTimeout: 90_000,
    hookTimeout: 180_000,
    // The default of a second is too short on a busy machine.
    expect: { poll: { timeout: 30_000 } },
    projects: [
      {
        extends: true,
        test: { name: "phone", include: FIXED_PORT, fileParallelism: false },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: ["tests/browser/**/*.test.ts"],
          exclude: FIXED_PORT,
          // Each file keeps a Chromium and a server busy.
          maxWorkers: "50%",
        },
      },
    ],
  },
});
