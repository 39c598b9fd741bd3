/** Builds and serves the browser client, with an account server that can go away while the page stays. */
import { rm } from "node:fs/promises";
import { createAccountServer } from "../../dev/platform/accountServer";
import { createDeviceVault } from "../../dev/platform/browser/deviceVault";
import { readSessionWorkerScript } from "../../dev/platform/browser/sessionWorkerScript";
import { webClientPages } from "../../dev/platform/browser/webClientPages";
import { createCodePlatform } from "../../dev/platform/codePlatform";
import { createControlHub } from "../../dev/platform/controlHub";
import { createDevicePairings } from "../../dev/platform/devicePairings";
import { createPairingRelay } from "../../dev/platform/pairingRelay";
import { type Service, serve } from "../../dev/platform/serve";
import { localBrowserSettings } from "../../tools/localSettings.mjs";
import { projectPath } from "../../tools/vitePage.mjs";
import { buildWebClient } from "../../tools/webClient.mjs";

/**
 * Shared by the tests and the script added to the worker, which must use the same channel name.
 */
export const WORKER_FAULTS_CHANNEL = "worker-faults";

/** Lets a page make the running workers die, or stop reading their ports. */
const WORKER_FAULTS = `
const faults = new BroadcastChannel("${WORKER_FAULTS_CHANNEL}");
faults.onmessage = ({ data }) => {
  for (const port of ports.keys()) port.onmessage = null;
  faults.postMessage("broken");
  if (data === "dies") close();
};`;

/**
 * The faults are appended to the real script and so run in its scope, where they reach its
 * `ports`. For other paths, null leaves the request to the next service.
 */
const breakableWorker: Service = {
  fetch: ({ url }) =>
    new URL(url).pathname === "/auth-v3-session-worker-v2.js"
      ? new Response(readSessionWorkerScript() + WORKER_FAULTS, {
          headers: { "content-type": "text/javascript" },
        })
      : null,
};

export type WebSite = Awaited<ReturnType<typeof startWebSite>>;

export async function startWebSite() {
  const hub = createControlHub();
  const code = createCodePlatform({
    hub,
    agentPaceMs: 0,
    // `accounts` is declared below, because it needs `code.bootstrap`. The arrow function reads it
    // when a request arrives, by which time it exists.
    accountOf: (request): string | null => accounts.authenticate(request)?.accountId ?? null,
  });
  const accounts = createAccountServer({ bootstrap: code.bootstrap });
  const deviceVault = createDeviceVault({ offered: false });
  /** Put a service in front to replace a route. */
  const services: Service[] = [
    accounts,
    deviceVault,
    createDevicePairings(accounts),
    createPairingRelay(),
    ...code.services,
  ];
  // `restartServer` replaces this variable, so `stopServer` and `close` act on the server started
  // last.
  let server = await serve(services);
  const serverUrl = server.origin;

  const { host, port } = new URL(serverUrl);
  // The port is taken by this running server, so sites started side by side build into different
  // directories.
  const build = `build/web-test-${port}`;
  await buildWebClient(build, localBrowserSettings(host), { development: true });
  // The pages have a server of their own, so they can still be loaded while `stopServer` keeps the
  // account server away. `breakableWorker` comes first to replace the worker script.
  const pages = await serve([breakableWorker, webClientPages(projectPath(build))]);

  return {
    /** By name, because a passkey cannot belong to an IP address. */
    pageUrl: pages.origin.replace("127.0.0.1", "localhost"),
    serverUrl,
    services,
    hub,
    deviceVault,
    stopServer: () => server.close(),
    async restartServer() {
      // The same port, since open pages keep using the old address. The same `services` array
      // keeps the accounts and whatever a test has put in front.
      server = await serve(services, Number(port));
    },
    close: () =>
      Promise.all([
        server.close(),
        pages.close(),
        code.close(),
        rm(projectPath(build), { recursive: true }),
      ]),
  };
}
