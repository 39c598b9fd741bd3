/** Serves the gate's test page, and an account server that can go away while the page stays. */
import { createAccountServer } from "../../../dev/platform/accountServer";
import { createDeviceVault } from "../../../dev/platform/browser/deviceVault";
import { readSessionWorkerScript } from "../../../dev/platform/browser/sessionWorkerScript";
import { createCodePlatform } from "../../../dev/platform/codePlatform";
import { createControlHub } from "../../../dev/platform/controlHub";
import { createDevicePairings } from "../../../dev/platform/devicePairings";
import { createPairingRelay } from "../../../dev/platform/pairingRelay";
import { type Service, serve } from "../../../dev/platform/serve";
import { staticFiles } from "../../../dev/platform/staticFiles";
import { bundlePage } from "../../../tools/typeScriptModules.mjs";
import { projectPath } from "../../../tools/vitePage.mjs";

declare global {
  /** The exports of `gatePage`, inside that page. */
  const gatePage: typeof import("./gatePage");
}

export const WORKER_FAULTS_CHANNEL = "worker-faults";

/** Lets a page make the running workers die, or stop reading their ports. */
const WORKER_FAULTS = `
const faults = new BroadcastChannel("${WORKER_FAULTS_CHANNEL}");
faults.onmessage = ({ data }) => {
  for (const port of ports.keys()) port.onmessage = null;
  faults.postMessage("broken");
  if (data === "dies") close();
};`;

const MOUNT = `<script type="module">gatePage.mount(location.search === "?follow")</script>`;

export type GateSite = Awaited<ReturnType<typeof startGateSite>>;

export async function startGateSite() {
  const hub = createControlHub();
  const code = createCodePlatform({
    hub,
    agentPaceMs: 0,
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
  let server = await serve(services);
  const serverUrl = server.origin;

  const html = await bundlePage("tests/browser/gate/gatePage.tsx", "gatePage", {
    EXPO_PUBLIC_ZANVO_BROWSER_SERVER_URL: serverUrl,
    EXPO_PUBLIC_ZANVO_PAIRING_RELAY_URL: serverUrl,
  });
  const files = new Map([
    ["/", [html + MOUNT, "text/html"]],
    [
      "/auth-v3-session-worker-v2.js",
      [readSessionWorkerScript() + WORKER_FAULTS, "text/javascript"],
    ],
  ]);
  const pages = await serve([
    {
      fetch({ url }) {
        const [body, type] = files.get(new URL(url).pathname) ?? [];
        return body
          ? new Response(body, { headers: { "content-type": `${type}; charset=utf-8` } })
          : null;
      },
    },
    staticFiles(projectPath("public")),
  ]);

  return {
    /** By name, because a passkey cannot belong to an IP address. */
    pageUrl: pages.origin.replace("127.0.0.1", "localhost"),
    serverUrl,
    services,
    hub,
    deviceVault,
    stopServer: () => server.close(),
    async restartServer() {
      server = await serve(services, Number(new URL(serverUrl).port));
    },
    close: () => Promise.all([server.close(), pages.close(), code.close()]),
  };
}
