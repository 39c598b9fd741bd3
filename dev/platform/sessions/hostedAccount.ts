/** What the server holds for one account, and all that it can ask of the account's machine. */
import type { DeviceReports } from "../notifications/devices";
import type { BackgroundTasks } from "../tasks/backgroundTasks";
import type { ProjectWork } from "../tasks/projectWork";
import type { MessageQueue } from "./messageQueue";
import type { SessionStore } from "./sessionStore";
import type {
  MessageRow,
  SessionCiphertexts,
  SessionPlacement,
  StoredSession,
} from "./storedSession";
import type { Workspaces } from "./workspaces";

export interface HostedAccount<Machine extends MachineLink = MachineLink> {
  readonly accountId: string;
  readonly sessions: SessionStore;
  readonly workspaces: Workspaces;
  readonly tasks: BackgroundTasks;
  readonly projectWork: ProjectWork;
  readonly devices: DeviceReports;
  readonly machine: Machine;
}

export interface SessionSettings {
  readonly cwd: string | null;
  readonly model: string;
  readonly permissionMode: string;
}

export interface MachinePairing {
  readonly pairingId: string;
  readonly verificationZoda: string;
  readonly keyExchangePublicKey: string;
  readonly state: "claimed" | "approved";
}

export interface MachineLink {
  readonly id: string;
  readonly pairing: MachinePairing;
  toRow(): object;
  /** The server only passes the account's content key on: it is sealed for the machine. */
  receiveContentKey(sealed: string): Promise<void>;
  /** Generates a session's data key and encrypts its first metadata. Waits for the content key. */
  prepareSession(
    placement: SessionPlacement,
    settings: SessionSettings,
  ): Promise<SessionCiphertexts>;
  agentOf(session: StoredSession, queue: MessageQueue): AgentLink;
  /** Ends the session's turn and closes its terminals. */
  forgetSession(sessionId: string): Promise<void>;
}

export interface PermissionAnswer {
  readonly decision: "allow" | "allow_for_session" | "allow_all_edits" | "deny" | "abort";
  readonly reason?: string;
}

export interface QuestionAnswer {
  /** A message that the user writes instead supersedes the question. */
  readonly state: "answered" | "cancelled" | "superseded";
  readonly choiceId: string | null;
  readonly text: string | null;
}

export interface AgentLink {
  /** Runs a turn for the message, after the turns before it. A repeated message runs none. */
  accept(message: MessageRow): void;
  /** False when the agent does not wait for that request. */
  answer(requestId: string, answer: PermissionAnswer | QuestionAnswer): boolean;
  setPermissionMode(mode: string): void;
  /** Settles once the running turn has ended. */
  stop(): Promise<void>;
}
