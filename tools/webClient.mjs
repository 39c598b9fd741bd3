/** Builds the client for the browser and the desktop shell. As a command it reads its settings from the environment. */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { build, createServer, mergeConfig } from "vite";
import { pageConfig, projectPath } from "./vitePage.mjs";
import { WEB_CLIENT_HEADERS } from "./webClientHeaders.mjs";

/**
 * @param {string} outputFolder from the project's root
 * @param {Record<string, string | undefined>} settings see sources/platform/buildSettings.ts
 * @param {{ development?: boolean }} options a development build keeps React's warnings
 */
export async function buildWebClient(outputFolder, settings, { development = false } = {}) {
  await build(
    mergeConfig(clientConfig(settings, development), {
      build: { outDir: projectPath(outputFolder), emptyOutDir: true },
    }),
  );
}

/**
 * Serves the client from its sources; an open page follows every change.
 * @param {number} port
 * @param {Record<string, string | undefined>} settings
 * @param {string} platformOrigin serves what the page must get from its own origin, such as the session worker
 */
export async function serveWebClient(port, settings, platformOrigin) {
  const server = await createServer(
    mergeConfig(clientConfig(settings, true), {
      server: {
        host: "127.0.0.1",
        port,
        strictPort: true,
        headers: WEB_CLIENT_HEADERS,
        proxy: {
          "/auth-v3-session-worker-v2.js": platformOrigin,
          "/surroundings/browser": platformOrigin,
        },
      },
    }),
  );
  await server.listen();
}

function clientConfig(settings, development) {
  const { version } = JSON.parse(readFileSync(projectPath("package.json"), "utf8"));
  return pageConfig("sources/app/browser", {
    settings: { EXPO_PUBLIC_ZANVO_CLIENT_VERSION: version, ...settings },
    development,
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith("EXPO_PUBLIC_"));
  await buildWebClient("build/web", Object.fromEntries(settings));
}
