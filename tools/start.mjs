/**
 * Starts the local platform and the client (as browser and as phone), and prints the URL to open.
 */
import { spawn } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { serveControlsPage } from "./controlsPage.mjs";
import { LOCAL_PLATFORM_PORT, localBrowserSettings, localSettings } from "./localSettings.mjs";
import { bundleMobileUiForPage } from "./mobileUiPage.mjs";
import { loadTypeScript } from "./typeScriptModules.mjs";
import { serveWebClient } from "./webClient.mjs";

const CLIENT_PORT = 13_050;
const CONTROLS_PORT = 13_051;
const BROWSER_PORT = 13_052;

// Vite's first build would set this to "production" for the whole process, and the pages that are
// served afterwards would run their development code against React's production build.
process.env.NODE_ENV = "development";
Object.assign(process.env, localSettings());
const { startPlatformWithPage } = await loadTypeScript("dev/platform/startPage.ts");
const clientAddress = `http://127.0.0.1:${CLIENT_PORT}`;
const platform = await startPlatformWithPage(LOCAL_PLATFORM_PORT, {
  clientAddress,
  // Passkeys do not work at an IP address.
  browserAddress: `http://localhost:${BROWSER_PORT}`,
  controlsAddress: `http://127.0.0.1:${CONTROLS_PORT}`,
  mobileUiScript: await bundleMobileUiForPage(localSettings()),
});
await serveControlsPage(CONTROLS_PORT);
await serveWebClient(BROWSER_PORT, localBrowserSettings(), platform.origin);

const client = spawn(
  process.execPath,
  ["node_modules/expo/bin/cli", "start", "--web", "--localhost", "--port", String(CLIENT_PORT)],
  {
    cwd: fileURLToPath(new URL("..", import.meta.url)),
    // On a terminal the bundler would offer keys and a QR code, none of which work here.
    stdio: ["ignore", "pipe", "inherit"],
    env: {
      ...process.env,
      BROWSER: "none",
      EXPO_OFFLINE: "1",
      EXPO_NO_TELEMETRY: "1",
      // Otherwise the bundler advertises itself on the local network and downloads a debugger.
      EXPO_UNSTABLE_HEADLESS: "1",
    },
  },
);
client.stdout.pipe(process.stdout);
client.on("exit", (exit) => process.exit(exit ?? 1));
for (const signal of ["SIGINT", "SIGTERM"]) {
  process.on(signal, () => {
    client.kill();
    process.exit(0);
  });
}

// The bundler prints its own URL, which lacks the start page; wait so that ours is printed last.
while (!(await fetch(clientAddress).catch(() => null))) await wait(500);
console.log(`\nOpen ${platform.origin}\n`);
