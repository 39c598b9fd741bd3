/** An account's stand-in machine. It alone gets the content key, so it alone can read the sessions. */
import { randomBytes } from "node:crypto";
import { decryptBox, Encryption, type SessionEncryption } from "@zanvo/sync";
import { settlesWithin } from "@zanvo/zoda/lib/abort";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import {
  accountNotificationEvent,
  type NotificationRecord,
} from "../notifications/hubNotifications";
import type { HumanTasks } from "../notifications/humanTasks";
import { createExchangeKeyPair } from "../pairedComputerChannel";
import { Refusal } from "../refusal";
import type { MachineLink, MachinePairing, SessionSettings } from "../sessions/hostedAccount";
import type { MessageQueue } from "../sessions/messageQueue";
import { newId } from "../sessions/routes";
import type {
  Publish,
  SessionCiphertexts,
  SessionPlacement,
  StoredSession,
} from "../sessions/storedSession";
import { Agent } from "./agent";
import { Files } from "./files";
import type { ProjectFolder } from "./projectFolder";
import { sealUnderNewKey } from "./recordSealing";
import { Terminals } from "./terminals";

export interface MachineIdentity {
  readonly id: string;
  readonly metadata?: object | null;
}

export interface LocalMachineOptions {
  readonly accountId: string;
  readonly folder: ProjectFolder;
  readonly publish: Publish;
  readonly humanTasks: HumanTasks;
  /** The agent's pause between two steps. */
  readonly paceMs: number;
  /** For a machine that the account's devices already know; otherwise it gets a new one. */
  readonly identity?: MachineIdentity;
}

const HOST_NAME = "local-platform";
const KEY_WAIT_MS = 15_000;
const CAPABILITIES = [
  "filesystem.list",
  "filesystem.read",
  "filesystem.tree",
  "command.run",
  "pty.session",
];

export class LocalMachine implements MachineLink {
  readonly id: string;
  readonly folder: ProjectFolder;
  readonly files: Files;
  readonly terminals: Terminals;
  /** The machine also plays the workflow engine. */
  readonly humanTasks: HumanTasks;
  pairing: MachinePairing;

  private readonly createdAt = Date.now();
  private readonly exchangeKeys = createExchangeKeyPair();
  private readonly agents = new Map<string, Agent>();
  private readonly encryption: Promise<Encryption>;
  private setEncryption: (encryption: Encryption) => void = () => undefined;
  private active = true;

  constructor(private readonly options: LocalMachineOptions) {
    this.id = options.identity?.id ?? newId("mach");
    this.folder = options.folder;
    this.humanTasks = options.humanTasks;
    this.files = new Files(options.folder, options.publish);
    this.terminals = new Terminals(options.publish);
    this.encryption = new Promise((resolve) => {
      this.setEncryption = resolve;
    });
    this.pairing = {
      pairingId: newId("pair"),
      verificationZoda: randomBytes(4).toString("hex"),
      keyExchangePublicKey: Buffer.from(this.exchangeKeys.publicKey, "base64url").toString(
        "base64",
      ),
      state: "claimed",
    };
  }

  toRow(): object {
    const { id, active, createdAt } = this;
    return {
      id,
      active,
      seq: 1,
      createdAt,
      updatedAt: createdAt,
      activeAt: createdAt,
      metadata: {
        host: HOST_NAME,
        displayName: "Local machine",
        platform: process.platform,
        homeDir: this.folder.root,
        ...this.options.identity?.metadata,
      },
      metadataVersion: 1,
      daemonState: {
        status: "running",
        capabilityContract: {
          contractVersion: "zanvo.machine.v1",
          capabilities: CAPABILITIES.map((capability) => ({ id: capability, available: true })),
        },
      },
      daemonStateVersion: 1,
    };
  }

  /** Changes only what the clients are told: the machine goes on working. */
  reportActive(active: boolean): void {
    this.active = active;
    const type = "machine-activity";
    this.options.publish({ type, payload: { type, id: this.id, active, activeAt: Date.now() } });
  }

  async receiveContentKey(sealed: string): Promise<void> {
    await cryptoReady();
    const privateKey = Buffer.from(this.exchangeKeys.privateKey, "base64url");
    const contentKey = decryptBox(Buffer.from(sealed, "base64"), privateKey);
    if (contentKey?.length !== 32) throw new Refusal(400, "invalid_content_key");
    this.setEncryption(await Encryption.create(contentKey));
    this.pairing = { ...this.pairing, state: "approved" };
  }

  async prepareSession(
    { workspaceId, projectId }: SessionPlacement,
    { cwd, model, permissionMode }: SessionSettings,
  ): Promise<SessionCiphertexts> {
    if (!(await settlesWithin(this.encryption, KEY_WAIT_MS))) {
      throw new Refusal(409, "machine_not_paired", "The machine has not got the account's key.");
    }
    const account = await this.encryption;
    const place = { machineId: this.id, workspaceId };
    const metadata = {
      ...place,
      projectId,
      path: cwd,
      host: HOST_NAME,
      flavor: "zanvo-code",
      currentOperatingModeZoda: permissionMode,
      zodaConfig: {
        ...place,
        cwd,
        runtimeMode: workspaceId ? "none" : "plain-chat",
        orchestrator: "none",
        modelMode: model,
        permissionMode,
      },
    };
    const { wrappedKey, ciphertext } = await sealUnderNewKey(account, metadata);
    return { dataEncryptionKey: wrappedKey, metadata: ciphertext };
  }

  async notifyAccount(record: NotificationRecord): Promise<void> {
    this.options.publish(await accountNotificationEvent(await this.encryption, record));
  }

  /** Unwraps the session's data key, whether this machine drew it or a client did for a fork. */
  async encryptionOf({ id, dataEncryptionKey }: StoredSession): Promise<SessionEncryption> {
    const account = await this.encryption;
    await account.initializeSessions([[id, await account.decryptEncryptionKey(dataEncryptionKey)]]);
    const encryption = account.getSessionEncryption(id);
    if (!encryption) throw new Error(`The key of ${id} does not open.`);
    return encryption;
  }

  agentOf(session: StoredSession, queue: MessageQueue): Agent {
    const { accountId, paceMs } = this.options;
    const agent =
      this.agents.get(session.id) ??
      new Agent({
        accountId,
        paceMs,
        session,
        queue,
        folder: this.folder,
        files: this.files,
        humanTasks: this.humanTasks,
        openEncryption: () => this.encryptionOf(session),
      });
    this.agents.set(session.id, agent);
    return agent;
  }

  async forgetSession(sessionId: string): Promise<void> {
    this.terminals.cleanUp({ sessionId });
    await this.agents.get(sessionId)?.close();
  }

  /** Settles once every agent has run out of work or waits for the user. */
  async settled(): Promise<void> {
    await Promise.all([...this.agents.values()].map((agent) => agent.settled()));
  }

  async close(): Promise<void> {
    await Promise.all([...this.agents.keys()].map((sessionId) => this.forgetSession(sessionId)));
  }
}
