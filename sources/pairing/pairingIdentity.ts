import { isRecord } from "@zanvo/zoda/lib/records";

/** The computer that a device reaches its account through. */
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

/** Null without a machine id. What is missing or blank is left out. */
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

/** Two short lines by which a person tells similar profiles apart. */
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

/** The start of an id without its kind, such as the "acct_" of "acct_7f3c9a1b22". */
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
