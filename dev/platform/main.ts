import packageJson from "../../package.json";
import {
  type AccountServer,
  type AccountServerOptions,
  createAccountServer,
} from "./accountServer";
import { createDeviceVault, type DeviceVault } from "./browser/deviceVault";
import { sessionWorkerScript } from "./browser/sessionWorkerScript";
import { type CodePlatform, createCodePlatform } from "./codePlatform";
import {
  type ComputerAccount,
  createComputerAccount,
  createDevicePairings,
  offerDevicePairing,
  type PairingOffer,
} from "./devicePairings";
import { enrolMachine } from "./machine/enrolment";
import { createMobileUiRelease, createPublisher } from "./mobileUiRelease";
import { type PairedComputer, startPairedComputer } from "./pairedComputer";
import { createPairedMobileUpdates, type PairedMobileUpdates } from "./pairedMobileUpdates";
import { createPairingRelay } from "./pairingRelay";
import { createOpenRouterStandIn } from "./providers/openRouter";
import { createPublishedFeed, type PublishedFeed } from "./publishedFeed";
import { type RunningServer, type Service, serve } from "./serve";
import { createSignalingService } from "./signalingService";

/** The port of the phone's own code server, and of a paired computer's own server URL. */
const CODE_SERVER_PORT = 13_040;
const CODE_SERVER_ORIGIN = `http://127.0.0.1:${CODE_SERVER_PORT}`;

export interface LocalPlatformOptions {
  /**
   * The port of the shared services, which the client's build settings name. 0 picks a free one.
   */
  readonly port: number;
  /** Extra services on the same port as the platform's own. */
  readonly pages?: (platform: LocalPlatform) => readonly Service[];
  /** Extra services behind the tunnel, tried before the computer's own. */
  readonly computerServices?: readonly Service[];
  /** The built mobile UI that the paired computer serves. Without it, the computer serves a placeholder. */
  readonly mobileUiScript?: Uint8Array;
  /** The scripted agents' pause between two steps; 0 for tests. */
  readonly agentPaceMs?: number;
}

/** An account server with the code server behind it. */
export interface Server {
  readonly accounts: AccountServer;
  readonly code: CodePlatform;
  readonly services: readonly Service[];
}

/** Everything that the client needs in order to run locally: in memory, on the loopback address. */
export interface LocalPlatform {
  readonly origin: string;
  /** The public key with which a page verifies mobile UIs. */
  readonly publisherKey: string;
  /** Keeps the accounts that browsers create at `origin`. */
  readonly browserServer: Server;
  /** Disabled initially, so that each browser stores its own profiles. */
  readonly deviceVault: DeviceVault;
  readonly feed: PublishedFeed;
  readonly computer: PairedComputer;
  /** The account that phones pair with. */
  readonly computerAccount: ComputerAccount;
  /** The mobile UI that the computer itself serves. */
  readonly computerMobileUi: PairedMobileUpdates;
  /** If false, phones of the computer's account get their mobile UI from the published feed. */
  setComputerServesMobileUi(serves: boolean): void;
  offerPairing(): Promise<PairingOffer>;
  /** Invites a browser into a new account on `browserServer`. */
  offerBrowserPairing(): Promise<PairingOffer>;
  /** Starts or stops the code server on the phone itself, as its companion app would. */
  setPhoneServerRuns(runs: boolean): Promise<void>;
  close(): Promise<void>;
}

export async function startLocalPlatform(options: LocalPlatformOptions): Promise<LocalPlatform> {
  const services: Service[] = [];
  const server = await serve(services, options.port);
  const { origin } = server;
  const signalingEndpoint = `${origin.replace("http", "ws")}/connect`;

  const release = { publisher: createPublisher(), runtimeVersion: packageJson.version };
  const feed = createPublishedFeed({
    packagesOrigin: origin,
    release: createMobileUiRelease({ ...release, title: "Mobile UI from the published feed" }),
  });

  let servesMobileUi = true;
  const onComputer = createServer(
    {
      serverIdentity: "local-computer",
      capabilities: () => ({
        pairedTransports: ["webrtc"],
        pairedSignalingEndpoint: signalingEndpoint,
        mobileUiApiVersion: 1,
        canServeMobileUi: servesMobileUi,
        productVersion: "1.0.0",
      }),
    },
    options.agentPaceMs,
  );
  const computerMobileUi = createPairedMobileUpdates({
    accounts: onComputer.accounts,
    release: createMobileUiRelease({
      ...release,
      title: "Mobile UI from the paired computer",
      script: options.mobileUiScript,
    }),
  });
  const computerServices = [
    ...(options.computerServices ?? []),
    computerMobileUi,
    ...onComputer.services,
  ];
  const computerServer = await serve(computerServices);

  // What "Zanvo Android Service" runs on the phone. It serves no mobile UI of its own.
  const onPhone = createServer(
    {
      serverIdentity: "local-phone",
      capabilities: () => ({ mobileUiApiVersion: 1, canServeMobileUi: false }),
    },
    options.agentPaceMs,
  );
  const browserServer = createServer({}, options.agentPaceMs);
  const deviceVault = createDeviceVault({ offered: false });
  let phoneServer: RunningServer | null = null;

  services.push(
    feed,
    createPairingRelay(),
    createOpenRouterStandIn(),
    await createSignalingService(),
  );
  const account: ComputerAccount = await createComputerAccount(computerServer.origin);
  const computer = await startPairedComputer({
    accountContentKey: account.accountContentKey,
    signalingEndpoint,
    serverUrl: CODE_SERVER_ORIGIN,
    services: computerServices,
  });
  onComputer.code.account(account.accountId, computer.machine);
  await enrolMachine(account.authorizedFetch, account.accountContentKey);

  const platform: LocalPlatform = {
    origin,
    publisherKey: release.publisher.publicKey,
    browserServer,
    deviceVault,
    feed,
    computer,
    computerAccount: account,
    computerMobileUi,
    setComputerServesMobileUi(serves) {
      servesMobileUi = serves;
    },
    offerPairing: () => offerDevicePairing(account, computer.machine, origin),
    async offerBrowserPairing() {
      const host = await createComputerAccount(origin);
      await enrolMachine(host.authorizedFetch, host.accountContentKey);
      return offerDevicePairing(host, computer.machine, origin);
    },
    async setPhoneServerRuns(runs) {
      if (runs) phoneServer ??= await serve(onPhone.services, CODE_SERVER_PORT);
      else {
        await phoneServer?.close();
        phoneServer = null;
      }
    },
    async close() {
      computer.close();
      await Promise.all([server, computerServer, phoneServer].map((running) => running?.close()));
      await Promise.all([browserServer, onComputer, onPhone].map(({ code }) => code.close()));
    },
  };
  services.push(...(options.pages?.(platform) ?? []));
  services.push(sessionWorkerScript(), deviceVault, ...browserServer.services);
  return platform;
}

function createServer(options: AccountServerOptions, agentPaceMs: number | undefined): Server {
  const code = createCodePlatform({
    agentPaceMs,
    accountOf: (request): string | null => accounts.authenticate(request)?.accountId ?? null,
  });
  const accounts = createAccountServer({ ...options, bootstrap: code.bootstrap });
  return { accounts, code, services: [accounts, createDevicePairings(accounts), ...code.services] };
}
