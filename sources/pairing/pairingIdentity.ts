/** Normalizes a paired machine's identity and builds the labels that distinguish profiles. */
import { isRecord } from "@zanvo/zoda/lib/records";

/** The computer through which a device reaches its account. */
export interface PairedMachineIdentity {
  readonly machineId: string;
  readonly hostInstanceId?: string;
  readonly displayName?: string;
}

export interface AccountProfileIdentityLabels {
  readonly connectionLabel: string;
  readonly identityLabel: string;
}

const MAX_DISPLAY_NAME_LENGTH = 80;
const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "[::1]"];

/** Returns null without a machine id. Missing and blank fields are omitted. */
export function normalizePairedMachineIdentity(input: unknown): PairedMachineIdentity | null {
  if (!isRecord(input)) return null;
  const machineId = trimmedText(input.machineId);
  if (!machineId) return null;
  const hostInstanceId = trimmedText(input.hostInstanceId);
  const displayName = trimmedText(input.displayName)
    .replace(/\s+/g, " ")
    .slice(0, MAX_DISPLAY_NAME_LENGTH);
  return {
    machineId,
    ...(hostInstanceId && { hostInstanceId }),
    ...(displayName && { displayName }),
  };
}

/** Builds two short lines that help the user distinguish similar profiles. */
export function describeAccountProfileIdentity(profile: {
  readonly serverIdentity: string;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly transportPreference?: string | undefined;
  readonly pairedMachine?: unknown;
}): AccountProfileIdentityLabels {
  const account = identityFingerprint(profile.accountId);
  const server = identityFingerprint(profile.serverIdentity);
  return {
    connectionLabel: connectionLabel(profile),
    identityLabel: `Account ${account} · Server ${server}`,
  };
}

/** Returns the first eight characters of an id after its type prefix, such as "acct_". */
export function identityFingerprint(id: unknown): string {
  const text = trimmedText(id) || "unknown";
  return (text.replace(/^[a-z][a-z0-9-]{1,15}_/i, "") || text).slice(0, 8);
}

function connectionLabel({
  serverUrl,
  transportPreference,
  pairedMachine,
}: Parameters<typeof describeAccountProfileIdentity>[0]): string {
  const machine = normalizePairedMachineIdentity(pairedMachine);
  if (machine) {
    const device = identityFingerprint(machine.hostInstanceId ?? machine.machineId);
    return `${machine.displayName ?? "Paired machine"} · Device ${device}`;
  }
  return transportPreference === "webrtc" ? "Paired machine" : serverLabel(serverUrl);
}

function serverLabel(serverUrl: string): string {
  const url = URL.canParse(serverUrl) ? new URL(serverUrl) : null;
  if (!url?.host) return serverUrl.replace(/^https?:\/\//i, "") || "Server";
  if (!LOOPBACK_HOSTS.includes(url.hostname)) return url.host;
  return `Local server :${url.port || (url.protocol === "https:" ? "443" : "80")}`;
}

function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
