/**
 * Bundles the client for the phone (Hermes bytecode), for the browser, and once more as the phone has it
 * but as a script that the tests can run.
 */
import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { localBrowserSettings, localSettings } from "./localSettings.mjs";
import { buildWebClient } from "./webClient.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

export function bundle(platform, outputFolder, settings = {}, options = []) {
  return new Promise((resolve, reject) => {
    const expo = spawn(
      process.execPath,
      [
        "node_modules/expo/bin/cli",
        "export",
        ...["--platform", platform, "--output-dir", outputFolder],
        ...options,
      ],
      {
        cwd: root,
        stdio: ["ignore", "inherit", "inherit"],
        env: { ...process.env, ...settings, CI: "1", EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
      },
    );
    expo.on("error", reject);
    expo.on("exit", (exit) =>
      exit === 0 ? resolve() : reject(new Error(`The ${platform} bundle could not be built.`)),
    );
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const builds = await Promise.allSettled([
    bundle("android", "build/android"),
    buildWebClient("build/web-local", localBrowserSettings()),
    buildWebClient("build/web-development", localBrowserSettings(), { development: true }),
    bundle("web", "build/phone-in-browser", localSettings()),
    bundle(
      "android",
      "build/phone-in-node",
      { ...localSettings(), EXPO_PUBLIC_ZANVO_RUN_AS_PHONE: "" },
      ["--no-bytecode", "--no-minify"],
    ),
  ]);
  for (const build of builds) {
    if (build.status === "rejected") {
      console.error(build.reason.message);
      process.exitCode = 1;
    }
  }
}
