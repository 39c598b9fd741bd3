import { defineConfig } from "vitest/config";
import { bundlerDefines, inlinedPackages, viteResolve } from "./tools/viteResolve.mjs";

export default defineConfig({
  resolve: viteResolve(true),
  define: bundlerDefines,
  test: {
    server: { deps: { inline: inlinedPackages } },
    testTimeout: 10_000,
    // The default of a second is too short on a busy machine.
    expect: { poll: { timeout: 8000 } },
    // A failed test shows what it logged.
    silent: "passed-only",
    // Node 25 and newer have a localStorage of their own, which would take the place of jsdom's.
    // Node 20 does not know the option and would refuse to start.
    execArgv: ["--no-experimental-webstorage"].filter((option) =>
      process.allowedNodeEnvironmentFlags.has(option),
    ),
    // Tests compare times and numbers with their English form, whatever the system's language.
    env: { LC_ALL: "en_US.UTF-8" },
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          environment: "node",
          include: ["{sources,packages,dev,tools,tests/sessions}/**/*.test.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "screen",
          environment: "jsdom",
          include: ["{sources,tests/sessions}/**/*.test.tsx"],
          exclude: ["sources/**/*.phoneLayout.test.tsx"],
          setupFiles: ["./sources/testing/screenSetup.ts"],
        },
      },
      {
        extends: true,
        test: {
          name: "phone layout",
          environment: "jsdom",
          include: ["sources/**/*.phoneLayout.test.tsx"],
          setupFiles: ["./sources/testing/phoneLayout/setup.ts"],
        },
      },
    ],
  },
});
