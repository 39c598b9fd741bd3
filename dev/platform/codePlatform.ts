/** The code server with its hub, and for each account a machine, a project and a workspace. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCodeServer } from "./codeServer";
import { type ControlEvent, type ControlHub, createControlHub } from "./controlHub";
import { extensionRoutes } from "./extensionRoutes";
import { LocalMachine, type MachineIdentity } from "./machine/localMachine";
import { machineRoutes } from "./machine/machineRoutes";
import { ProjectFolder } from "./machine/projectFolder";
import { DeviceReports, deviceRoutes } from "./notifications/devices";
import { HumanTasks } from "./notifications/humanTasks";
import { suiteNotificationRoutes } from "./notifications/suiteNotificationRoutes";
import { providerRoutes } from "./providers/providerRoutes";
import type { Service } from "./serve";
import { accountRoutes, bootstrapOf } from "./sessions/accountRoutes";
import type { HostedAccount } from "./sessions/hostedAccount";
import { serveRoutes } from "./sessions/routes";
import { sessionRoutes } from "./sessions/sessionRoutes";
import { SessionStore } from "./sessions/sessionStore";
import { Workspaces } from "./sessions/workspaces";
import { BackgroundTasks } from "./tasks/backgroundTasks";
import { ProjectWork } from "./tasks/projectWork";
import { addSampleWork } from "./tasks/sampleWork";
import { taskRoutes } from "./tasks/taskRoutes";

export interface CodePlatformOptions {
  /** The account that a request proves to speak for, or null. Called at most once for a request. */
  readonly accountOf: (request: Request) => string | null;
  /** The agent's pause between two steps of a turn; 0 for tests. */
  readonly agentPaceMs?: number;
  /**
   * Pass a hub to keep a handle on it, for instance to drop its connections. Without one the
   * platform makes its own.
   */
  readonly hub?: ControlHub;
  /** False starts accounts without sample tasks and planned work. */
  readonly sampleWork?: boolean;
}

export interface CodePlatform {
  readonly services: readonly Service[];
  /** An account gets its machine at the first call, which alone reads `machine`. */
  account(accountId: string, machine?: MachineIdentity): HostedAccount<LocalMachine>;
  /** The lists for the account server's bootstrap document. */
  bootstrap(accountId: string): object;
  /** Stops the agents and removes the machines' folders. */
  close(): Promise<void>;
}

/**
 * Applies when no pace is given. An explicit 0 stays 0, because a destructuring default replaces
 * only undefined.
 */
const AGENT_PACE_MS = 120;
/**
 * Not anchored, so it finds the ticket anywhere in a comma-separated list of offered protocols:
 * "zanvo-pty-ticket.ab-1" yields "ab-1".
 */
const TICKET_PROTOCOL = /zanvo-pty-ticket\.([\w-]+)/;

export function createCodePlatform(options: CodePlatformOptions): CodePlatform {
  const { accountOf, agentPaceMs = AGENT_PACE_MS, hub = createControlHub() } = options;
  const accounts = new Map<string, HostedAccount<LocalMachine>>();
  const temporaryFolders: string[] = [];
  const codeServer = createCodeServer({ hub, accountOf });

  function removeFolders(): void {
    // splice(0) empties the list as it hands out the paths, so a second call has nothing to
    // remove. The removal is synchronous because an exit handler cannot wait for a promise.
    for (const path of temporaryFolders.splice(0)) rmSync(path, { recursive: true, force: true });
  }

  function createFolder(): ProjectFolder {
    // The list is empty for the first folder, and again after close, so one exit handler covers
    // all folders made in between.
    if (temporaryFolders.length === 0) process.once("exit", removeFolders);
    const path = mkdtempSync(join(tmpdir(), "zanvo-machine-"));
    temporaryFolders.push(path);
    return new ProjectFolder(join(path, "sample-project"));
  }

  // Builds the account in one go without awaiting anything, so two requests that arrive together
  // cannot create it twice.
  function account(accountId: string, identity?: MachineIdentity): HostedAccount<LocalMachine> {
    const known = accounts.get(accountId);
    if (known) return known;
    const publish = (event: ControlEvent): void => hub.send(accountId, event);
    const folder = createFolder();
    // Human tasks go through the code server, which stores the event for a later read. What goes
    // through `publish` reaches just the clients connected at that moment.
    const humanTasks = new HumanTasks(accountId, (type) => codeServer.publish(accountId, { type }));
    const machine = new LocalMachine({
      accountId,
      folder,
      publish,
      humanTasks,
      identity,
      paceMs: agentPaceMs,
    });
    // The order matters from here: the workspaces need the machine's id and folder, and the
    // project work needs the project that the workspaces hold.
    const workspaces = new Workspaces(machine.id, folder.root);
    const tasks = new BackgroundTasks(publish);
    const projectWork = new ProjectWork({ accountId, projectId: workspaces.project.id }, publish);
    const hosted = {
      tasks,
      projectWork,
      accountId,
      machine,
      workspaces,
      sessions: new SessionStore(publish),
      devices: new DeviceReports(),
    };
    // Registered before the sample work is added, so that a lookup of this account from then on
    // finds it instead of building a second one.
    accounts.set(accountId, hosted);
    if (options.sampleWork ?? true) addSampleWork(hosted);
    return hosted;
  }

  const health: Service = {
    fetch: ({ url }) =>
      new URL(url).pathname === "/v1/system/health" ? Response.json({ status: "ok" }) : null,
  };

  const routes = serveRoutes(
    {
      ...accountRoutes,
      ...sessionRoutes,
      ...machineRoutes,
      ...deviceRoutes,
      ...providerRoutes,
      ...extensionRoutes,
      ...taskRoutes,
      ...suiteNotificationRoutes,
    },
    (request) => {
      const accountId = accountOf(request);
      // The first authenticated request creates the account without an identity. A caller that
      // wants to choose the machine's identity must call `account` before that.
      return accountId === null ? null : account(accountId);
    },
  );

  // The path names a machine and not an account, so the machines of all accounts are searched. The
  // ticket from the protocol header goes to the terminals of the machine whose id matches, and the
  // result is false if none takes the socket.
  const terminalInput: Service = {
    connect(socket, request, url) {
      const ticket = TICKET_PROTOCOL.exec(request.headers["sec-websocket-protocol"] ?? "")?.[1];
      return [...accounts.values()].some(
        ({ machine }) =>
          url.pathname === `/v1/machines/${machine.id}/pty-input` &&
          machine.terminals.acceptInput(socket, ticket ?? ""),
      );
    },
  };

  return {
    services: [health, routes, codeServer, hub, terminalInput],
    account,
    bootstrap: (accountId) => bootstrapOf(account(accountId)),
    async close() {
      // The machines stop first, so that no agent is at work in a folder while it is removed. If
      // one fails to close, the folders stay until the exit handler removes them.
      await Promise.all([...accounts.values()].map(({ machine }) => machine.close()));
      // Otherwise each platform created in a long-lived process would leave a listener behind.
      process.off("exit", removeFolders);
      removeFolders();
    },
  };
}
