/** Runs the gate without its views: the real agent, worker script, vaults and account server, in one process. */
import { WebAccountSessionAgent } from "@zanvo/zoda/accountAgent/webAccountSessionAgent";
import type { AuthV3Runtime, AuthV3RuntimeOptions } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { AuthV3ProfileVault } from "@zanvo/zoda/browserVault/perBrowser/authV3ProfileVault";
import { SharedDeviceBrowserVault } from "@zanvo/zoda/browserVault/sharedDevice/sharedDeviceBrowserVault";
import { clearVaultDatabase } from "@zanvo/zoda/browserVault/testing/testProfiles";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { onTestFinished, vi } from "vitest";
import { createAccountServer } from "../../../dev/platform/accountServer";
import { createDeviceVault } from "../../../dev/platform/browser/deviceVault";
import { readSessionWorkerScript } from "../../../dev/platform/browser/sessionWorkerScript";
import { answer, type Service } from "../../../dev/platform/serve";
import { GateController } from "../gateController";
import type { GateSession } from "../gateSession";
import type { SetupForm } from "../gateStore";
import type {
  AuthGateView,
  GateOptions,
  ProfileVaultFactory,
  RuntimeLifecycleEvent,
} from "../gateTypes";
import { materialFromProfile } from "../profileUnlock";
import { createAccount, finishAccountSetup } from "../setup/createAccount";

export const SERVER_URL = "http://127.0.0.1:13040";

/**
 * The one part of a shared worker's global scope that is modelled here: the script sets the
 * handler, and connectToWorker calls it.
 */
interface WorkerScope {
  onconnect: ((event: { ports: MessagePort[] }) => void) | null;
}

function startWorker(): WorkerScope {
  const scope: WorkerScope = { onconnect: null };
  // The script runs as a function body with `scope` as its `self`, so the handler it assigns lands
  // on this object. Each call runs the script anew, so two workers share no variable declared in
  // it.
  new Function("self", readSessionWorkerScript())(scope);
  return scope;
}

/** One browser profile on one device. Its windows share a worker and a vault. */
export async function testDevice(vaultKind: "per-browser" | "shared" = "per-browser") {
  // Clearing comes before anything is built, so profiles left by an earlier device in this process
  // do not show up on this one.
  await clearVaultDatabase();
  const accounts = createAccountServer();
  /** Put a service in front to break or replace a route. */
  const services: Service[] = [accounts, createDeviceVault({ offered: true })];
  const requests: string[] = [];
  vi.stubGlobal("fetch", async (url: string | URL, init?: RequestInit) => {
    // A signal that is already aborted rejects before the path is logged, so `requests` holds no
    // request that was cancelled before it was sent.
    init?.signal?.throwIfAborted();
    // The host and the query are dropped: a URL that ends in /a?b=1 after its host is logged as
    // "/a".
    requests.push(new URL(url).pathname);
    return answer(services, new Request(url, init));
  });
  // This removes every global stubbed through vi, so storage put in place by installStorage goes
  // with it.
  onTestFinished(() => void vi.unstubAllGlobals());

  // One vault object serves all windows of the device, unless openWindow is given a factory of its
  // own.
  const vault =
    vaultKind === "shared" ? new SharedDeviceBrowserVault(SERVER_URL) : new AuthV3ProfileVault();
  const workers = new Map<number, WorkerScope>();
  const windows: TestWindow[] = [];

  function connectToWorker(instance: number): MessagePort {
    // Workers are kept by instance number: a second connection with the same number joins the
    // running worker, and a new number starts another.
    const worker = workers.get(instance) ?? startWorker();
    workers.set(instance, worker);
    const { port1, port2 } = new MessageChannel();
    // The worker receives port2 in the shape of a connect event, and the caller keeps port1. If
    // the script set no handler, nothing is called and port1 gets no replies.
    worker.onconnect?.({ ports: [port2] });
    return port1;
  }

  function createAgent(): WebAccountSessionAgent {
    return new WebAccountSessionAgent(connectToWorker);
  }

  return {
    accounts,
    services,
    /** The server takes the requests whose path ends like this, and never responds to them. */
    loseResponses(path: string): void {
      // Placed in front, this sees a request before the account server does, and null passes other
      // paths on to the next service.
      services.unshift({
        fetch: ({ url, signal }) =>
          new URL(url).pathname.endsWith(path)
            ? new Promise<never>((_resolve, reject) => {
                // Abort is the one way this promise settles, so a caller without a timeout or a
                // cancel waits for good.
                signal.addEventListener("abort", () => reject(signal.reason));
              })
            : null,
      });
    },
    requests,
    vault,
    workers,
    /** In the order of their opening, also while they still start. */
    windows,
    connectToWorker,
    /** A window whose gate has not started. */
    newWindow: () => new TestWindow({}, createAgent),
    async openWindow(
      options: Partial<GateOptions> = {},
      vaultFactory: ProfileVaultFactory = async () => vault,
    ): Promise<TestWindow> {
      const window = new TestWindow(options, createAgent);
      windows.push(window);
      // Registered before the start is awaited, so the gate is stopped even when starting it
      // fails.
      onTestFinished(() => window.gate.stop());
      await window.gate.start(vaultFactory);
      return window;
    },
  };
}

export type TestDevice = Awaited<ReturnType<typeof testDevice>>;

/**
 * Drives one gate as a person would, but through its store and flows instead of its views.
 * Lifecycle events and runtime steps are recorded, so a test can check their order.
 */
export class TestWindow {
  readonly gate: GateController;
  readonly events: RuntimeLifecycleEvent[] = [];
  /** "build", "revoke" and "dispose", each followed by the account's name. */
  readonly runtimeLog: string[] = [];
  /**
   * Holds the options of the latest build; an earlier build's options are overwritten.
   */
  runtimeOptions: AuthV3RuntimeOptions | null = null;
  /** Runs inside the runtime factory, which waits for it. */
  readonly whileBuilding = vi.fn(async (): Promise<unknown> => undefined);

  constructor(options: Partial<GateOptions>, createAgent: () => WebAccountSessionAgent) {
    // The given options are spread last and replace the defaults. A test that passes its own
    // runtimeFactory therefore finds runtimeLog empty, unless that factory calls buildRuntime.
    const gateOptions: GateOptions = {
      runtimeFactory: (runtimeOptions) => this.buildRuntime(runtimeOptions),
      onRuntimeLifecycleChange: (event) => this.events.push(event),
      ...options,
    };
    this.gate = new GateController(SERVER_URL, () => gateOptions, createAgent);
  }

  /**
   * Read anew at each access, so callers get the gate's current session; it throws while there is
   * none, for example before the gate has started.
   */
  get session(): GateSession {
    const session = this.gate.session.getSnapshot();
    if (!session) throw new Error("The gate has no vault.");
    return session;
  }

  get state() {
    return this.gate.store.state;
  }

  profile(accountName: string) {
    const profile = this.state.profiles.find((each) => each.accountName === accountName);
    if (!profile) throw new Error(`No profile is named ${accountName}.`);
    return profile;
  }

  /**
   * Navigation comes first, so whatever it does to the form, the given fields are applied last and
   * stand.
   */
  fill(view: AuthGateView, form: Partial<SetupForm>): void {
    this.gate.store.navigate(view);
    this.gate.store.editForm(form);
  }

  /** Creates and opens an account. Returns its recovery key. */
  async createAccount(accountName: string, form: Partial<SetupForm> = {}): Promise<string> {
    this.fill("creating", { accountName, ...form });
    await createAccount(this.session);
    // The key is taken between the two steps, so the result does not depend on newAccount
    // outliving the end of the setup.
    const recoveryKey = this.state.newAccount?.recoveryKey ?? "";
    await finishAccountSetup(this.session);
    return recoveryKey;
  }

  /** Opens the account in the worker alone, as another window's unlock does. */
  async unlockInWorker(accountName: string): Promise<void> {
    // The vault is given no PIN, so this suits profiles that open without one.
    const { vault, agent } = this.session;
    await agent.unlock(
      materialFromProfile(await vault.unlock(this.profile(accountName).profileId)),
    );
  }

  reaches(view: AuthGateView): Promise<void> {
    return new Promise((resolve) => {
      const check = (): void => {
        if (this.state.view === view) resolve();
      };
      // Subscribing and then checking once covers both a view that is already shown and one that
      // comes later. Further calls after the first match change nothing, since a promise resolves
      // once. If the view is never reached, the promise stays pending.
      this.gate.store.subscribe(check);
      check();
    });
  }

  async buildRuntime(options: AuthV3RuntimeOptions): Promise<AuthV3Runtime> {
    const { accountId, accountName, serverUrl } = options.material;
    const record = (step: string): void => void this.runtimeLog.push(`${step} ${accountName}`);
    // The options are stored and "build" is logged before the wait below, so a test that holds
    // whileBuilding open can already inspect both.
    this.runtimeOptions = options;
    record("build");
    await this.whileBuilding();
    return {
      host: setTestHost({ accountId, serverUrl }),
      accountId,
      serverUrl,
      authorizedFetch: (target, init) =>
        options.agent.authorizedFetchForAuthority(options.material, target, init),
      revokeWorkflowCreatorActivations: async () => record("revoke"),
      dispose: () => record("dispose"),
    };
  }
}
