import {
  createNativeExactPeerTunnel,
  type ExactPeerTunnel,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import {
  createReconnectingTunnelTransport,
  type TunnelTransport,
} from "@zanvo/zoda/host/multiDevice";
import { claimCloudPairingMailbox, pairingPayloadToDeepLink } from "@zanvo/zoda/pairing";
import {
  COMPUTER_SERVER,
  claimDevicePairing,
  parseDevicePairingPayload,
} from "@zanvo/zoda/pairing/devicePairingClaim";
import { pairedProfileSecrets } from "@zanvo/zoda/pairing/pairedProfileSecrets";

/**
 * The phone without its screens: pairing, vault and tunnel operations for tests that drive the page
 * from outside.
 */
export const vault = new AccountProfileVault();

/** Pairs with a typed code or a link, and stores the resulting profile. */
export async function pair(
  codeOrLink: string,
  compareCode: (shown: string) => Promise<void>,
): Promise<void> {
  const link = codeOrLink.includes("://")
    ? codeOrLink
    : pairingPayloadToDeepLink(await claimCloudPairingMailbox(codeOrLink));
  const offer = parseDevicePairingPayload(link);
  if (!offer) throw new Error("This is no pairing link.");
  const claim = await claimDevicePairing(offer, undefined, ({ verificationZoda }) =>
    compareCode(verificationZoda),
  );
  await vault.createProfile({
    serverId: claim.serverIdentity,
    serverUrl: COMPUTER_SERVER,
    accountId: claim.accountId,
    accountName: "Phone",
    pairedMachine: claim.pairedMachine,
    protection: "device",
    transportPreference: "webrtc",
    secrets: pairedProfileSecrets(claim),
  });
}

export interface ReportingTunnel extends ExactPeerTunnel {
  /** Background errors that no caller was awaiting. */
  readonly reports: readonly string[];
}

/** The tunnel of the one stored profile. */
export async function openTunnel(): Promise<ReportingTunnel> {
  const [header] = await vault.listProfiles();
  const profile = await vault.unlock({ profileId: header?.profileId ?? "" });
  const reports: string[] = [];
  const tunnel = await createNativeExactPeerTunnel({
    profile,
    agent: new NativeAccountSessionAgent(profile, vault),
    machineId: header?.pairedMachine?.machineId ?? "",
    onError: (message, error) => reports.push(error ? `${message} ${error}` : message),
  });
  return { ...tunnel, reports };
}

/** A transport that opens a new tunnel whenever the current one breaks. */
export async function openLastingTransport(): Promise<TunnelTransport> {
  return createReconnectingTunnelTransport({
    initial: await openTunnel(),
    connect: openTunnel,
    heartbeatIntervalMs: 5000,
  });
}

/** Posts 1 MB to an endpoint that echoes it ten times, and returns whether all of it came back. */
export async function comesBackTenfold({
  fetch,
}: Pick<TunnelTransport, "fetch">): Promise<boolean> {
  // A prime period, so that reordered chunks cannot look the same.
  const body = Uint8Array.from({ length: 1_000_000 }, (_, index) => index % 251);
  const response = await fetch("/tenfold", { method: "POST", body });
  const bytes = new Uint8Array(await response.arrayBuffer());
  return (
    bytes.length === 10 * body.length &&
    bytes.every((byte, index) => byte === body[index % body.length])
  );
}
