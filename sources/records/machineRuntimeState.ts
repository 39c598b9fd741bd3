/** Parses a machine's stored runtime state, or derives one from its daemon state and metadata. */
import {
  asRecord,
  definedFields,
  isFiniteNumber,
  isRecord,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import {
  MACHINE_RUNTIME_KINDS,
  MACHINE_RUNTIME_PHASES,
  type Machine,
  type MachineRuntimeCapabilities,
  type MachineRuntimeEndpoints,
  type MachineRuntimeKind,
  type MachineRuntimePhase,
  type MachineRuntimeProgress,
  type MachineRuntimeState,
} from "./machine";

/** The fields of a machine from which its runtime state follows. */
export type MachineRuntimeSource = Partial<
  Pick<Machine, "active" | "updatedAt" | "metadata" | "daemonState">
> & { readonly runtimeState?: unknown };

/**
 * A capability contract of any other version is ignored as a whole.
 */
const CAPABILITY_CONTRACT_VERSION = "zanvo.machine.v1";

/** Any other status of an active machine means "ready". */
const PHASE_BY_DAEMON_STATUS = new Map<string, MachineRuntimePhase>([
  ["degraded", "degraded"],
  ["downloading", "downloading"],
  ["downloaded", "downloaded"],
  ["booting", "booting"],
  ["starting", "booting"],
  ["busy", "busy"],
  ["error", "error"],
  ["failed", "error"],
  ["offline", "unavailable"],
  ["unavailable", "unavailable"],
]);

/**
 * Used as it stands for every machine inferred to be a browser sandbox, without consulting the
 * daemon's contract. The object is shared between those machines, so it must not be changed in
 * place.
 */
const BROWSER_SANDBOX_CAPABILITIES: MachineRuntimeCapabilities = {
  files: true,
  terminal: true,
  hostFs: false,
  sync: false,
  screen: false,
  audio: false,
  operations: {
    "filesystem.list": true,
    "filesystem.tree": true,
    "command.run": true,
    "pty.session": true,
    "session.start.local": true,
    "session.resume.local": true,
    "llm.models.local": true,
  },
};

/**
 * Returns null only when the value is not a record. An unrecognised kind or phase becomes
 * "unknown" rather than rejecting the state, so even an empty record yields a state, and
 * `deriveMachineRuntimeState` then prefers it to the daemon state.
 */
export function normalizeMachineRuntimeState(
  value: unknown,
  fallbackUpdatedAt?: number,
): MachineRuntimeState | null {
  if (!isRecord(value)) return null;
  const { progress, capabilities, endpoints } = value;
  return definedFields<MachineRuntimeState>({
    kind: MACHINE_RUNTIME_KINDS.find((kind) => kind === textOf(value, "kind")) ?? "unknown",
    phase: MACHINE_RUNTIME_PHASES.find((phase) => phase === textOf(value, "phase")) ?? "unknown",
    message: firstText(value, "message"),
    version: firstText(value, "version"),
    progress: isRecord(progress) ? readProgress(progress) : undefined,
    capabilities: isRecord(capabilities) ? readCapabilities(capabilities) : undefined,
    endpoints: isRecord(endpoints)
      ? definedFields({
          daemonPort: finite(endpoints.daemonPort),
          screenUrl: firstText(endpoints, "screenUrl"),
        })
      : undefined,
    lastError: firstText(value, "lastError"),
    updatedAt: positiveTime(value.updatedAt) ?? fallbackUpdatedAt ?? Date.now(),
  });
}

/** A stored state wins over the daemon state: clear `runtimeState` to derive afresh. */
export function deriveMachineRuntimeState(machine: MachineRuntimeSource): MachineRuntimeState {
  // The machine's own `updatedAt` stands in when the stored state has no usable time.
  const stored = normalizeMachineRuntimeState(machine.runtimeState, machine.updatedAt);
  if (stored) return stored;

  const daemon = asRecord(machine.daemonState);
  const kind = inferKind(machine);
  const endpoints = inferRuntimeEndpoints(daemon);
  // The daemon's status counts only for an active machine. There, "FAILED" is lowercased and gives
  // "error", while a status outside the map, or none, gives "ready". An inactive machine is
  // "unavailable" even if its daemon last said "busy". Endpoints are left undefined when neither a
  // port nor a screen URL was found.
  return definedFields<MachineRuntimeState>({
    kind,
    phase:
      machine.active === true
        ? (PHASE_BY_DAEMON_STATUS.get(lowerCaseText(daemon, "status")) ?? "ready")
        : "unavailable",
    message: firstText(daemon, "message", "statusText", "status_text"),
    version: firstText(daemon, "startedWithCliVersion"),
    capabilities: inferCapabilities(kind, daemon),
    endpoints: Object.keys(endpoints).length > 0 ? endpoints : undefined,
    updatedAt: positiveTime(machine.updatedAt) ?? Date.now(),
  });
}

/**
 * Tries the given state, then the one already on the machine, and only then derives from the
 * daemon state. Passing null therefore keeps a stored state instead of clearing it. The machine
 * itself is not modified.
 */
export function withMachineRuntimeState(machine: Machine, state: unknown): Machine {
  const runtimeState =
    normalizeMachineRuntimeState(state, machine.updatedAt) ?? deriveMachineRuntimeState(machine);
  return { ...machine, runtimeState };
}

/**
 * The screen URL may stand under several names; the first one with text is used, in the order
 * listed.
 */
export function inferRuntimeEndpoints(daemonState: unknown): MachineRuntimeEndpoints {
  const daemon = asRecord(daemonState);
  return definedFields({
    daemonPort: finite(daemon.port),
    screenUrl: firstText(daemon, "screenUrl", "screen_url", "screenServerUrl", "screen_server_url"),
  });
}

/**
 * Unavailable operations are included as false. If an id occurs twice, the last entry decides.
 */
export function readDaemonCapabilityOperations(daemonState: unknown): Record<string, boolean> {
  return Object.fromEntries(
    contractEntries(daemonState).map(({ id, available }) => [id, available]),
  );
}

/**
 * Returns an object to spread into the capabilities, empty when there is nothing to explain, so
 * that `operationReasons` is then absent. A reason given for an available operation is dropped.
 */
export function readDaemonCapabilityReasons(
  daemonState: unknown,
): Pick<MachineRuntimeCapabilities, "operationReasons"> {
  const reasons = contractEntries(daemonState).flatMap(({ id, available, reason }) =>
    !available && reason ? [[id, reason] as const] : [],
  );
  return reasons.length > 0 ? { operationReasons: Object.fromEntries(reasons) } : {};
}

/**
 * The single reader of the daemon's contract, shared by the operations and their reasons so that
 * both follow the same rules. Entries that are not records or have no id are skipped, and anything
 * but true in `available` means unavailable.
 */
function contractEntries(daemonState: unknown) {
  const contract = asRecord(asRecord(daemonState).capabilityContract);
  if (textOf(contract, "contractVersion") !== CAPABILITY_CONTRACT_VERSION) return [];
  if (!Array.isArray(contract.capabilities)) return [];
  return contract.capabilities.filter(isRecord).flatMap((entry) => {
    const id = textOf(entry, "id");
    return id ? [{ id, available: entry.available === true, reason: textOf(entry, "reason") }] : [];
  });
}

/**
 * The browser signs are checked first, because a sandbox that also has a daemon state would
 * otherwise be taken for a "daemon". The kinds "container" and "remote" are not inferred; they can
 * only come from a stored state.
 */
function inferKind(machine: MachineRuntimeSource): MachineRuntimeKind {
  const metadata = asRecord(machine.metadata);
  if (
    lowerCaseText(asRecord(machine.daemonState), "profile") === "browsersandbox" ||
    lowerCaseText(metadata, "host") === "browser-sandbox" ||
    lowerCaseText(metadata, "platform") === "browser"
  ) {
    return "browser-sandbox";
  }
  return isRecord(machine.daemonState) ? "daemon" : "unknown";
}

function inferCapabilities(
  kind: MachineRuntimeKind,
  daemon: UnknownRecord,
): MachineRuntimeCapabilities {
  if (kind === "browser-sandbox") return BROWSER_SANDBOX_CAPABILITIES;
  if (kind !== "daemon") return {};
  // Without a valid contract this is empty. Files, terminal, screen and audio are then false,
  // while `hostFs` and `sync` stay true for every daemon.
  const operations = readDaemonCapabilityOperations(daemon);
  const has = (operation: string): boolean => operations[operation] === true;
  // Files need both listing and reading, whereas either operation is enough for the terminal or
  // for audio.
  return {
    files: has("filesystem.list") && has("filesystem.read"),
    terminal: has("command.run") || has("pty.session"),
    hostFs: true,
    sync: true,
    screen: has("screen.capture"),
    audio: has("media.audio.record") || has("media.mic"),
    operations,
    ...readDaemonCapabilityReasons(daemon),
  };
}

/**
 * Each field is read on its own, so one of the wrong type becomes undefined without costing the
 * others.
 */
function readProgress(progress: UnknownRecord): MachineRuntimeProgress {
  return definedFields({
    phase: firstText(progress, "phase"),
    loadedBytes: finite(progress.loadedBytes),
    totalBytes: finite(progress.totalBytes),
    percent: finite(progress.percent),
    etaSeconds: finite(progress.etaSeconds),
  });
}

/**
 * Operations whose value is not a boolean are dropped: `{ a: true, b: "yes" }` keeps only `a`. If
 * none remain, the whole field is undefined.
 */
function readCapabilities(capabilities: UnknownRecord): MachineRuntimeCapabilities {
  const operations = Object.entries(asRecord(capabilities.operations)).filter(
    (entry): entry is [string, boolean] => typeof entry[1] === "boolean",
  );
  return definedFields({
    files: flag(capabilities.files),
    terminal: flag(capabilities.terminal),
    hostFs: flag(capabilities.hostFs),
    sync: flag(capabilities.sync),
    screen: flag(capabilities.screen),
    audio: flag(capabilities.audio),
    operations: operations.length > 0 ? Object.fromEntries(operations) : undefined,
  });
}

/**
 * The order of `names` is the order of preference. The null of `textOf` becomes undefined here, as
 * the optional fields expect.
 */
function firstText(record: UnknownRecord, ...names: readonly string[]): string | undefined {
  return names.map((name) => textOf(record, name)).find((text) => text !== null);
}

/**
 * Missing text becomes empty text, so comparisons and map lookups simply find no match.
 */
function lowerCaseText(record: UnknownRecord, name: string): string {
  return textOf(record, name)?.toLowerCase() ?? "";
}

/**
 * Keeps false apart from not stated, which is undefined.
 */
function flag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

function finite(value: unknown): number | undefined {
  return isFiniteNumber(value) ? value : undefined;
}

/**
 * A zero or negative time counts as missing. The callers fall back with `??`, which would
 * otherwise keep a 0.
 */
function positiveTime(value: unknown): number | undefined {
  return isFiniteNumber(value) && value > 0 ? value : undefined;
}
