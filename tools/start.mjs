/** Runs the client, as the phone, beside the local platform and prints the one address to open. */
import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { LOCAL_PLATFORM_PORT, localSettings } from "./localSettings.mjs";
import { openTypeScriptModules } from "./typeScriptModules.mjs";

const CLIENT_PORT = 13050;

const modules = await openTypeScriptModules();
const { startLocalPlatform } = await modules.load("/dev/platform/main.ts");
const platform = await startLocalPlatform({
  port: LOCAL_PLATFORM_PORT,
  clientAddress: `http://127.0.0.1:${CLIENT_PORT}`,
});

const client = spawn(
  process.execPath,
  ["node_modules/expo/bin/cli", "start", "--web", "--port", String(CLIENT_PORT)],
  {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    stdio: ["ignore", "inherit", "inherit"],
    env: { ...process.env, ...localSettings(), BROWSER: "none", CI: "1", EXPO_OFFLINE: "1" },
  },
);
console.log(`\nOpen ${platform.server.origin}\n`);

client.on("exit", (exit) => process.exit(exit ?? 1));
for (const signal of ["SIGINT", "SIGTERM"]) {
  process.on(signal, () => {
    client.kill();
    process.exit(0);
  });
}
