/*
 * Runs a phone's pairing from end to end in one process, against development services on a local
 * server. A computer offers a code, the phone claims it through the relay, and the offer is
 * approved once both sides show the same verification code. The claimed secrets then form a
 * profile, whose agent opens a tunnel to the computer for an authenticated request. Addresses are
 * known only after the server starts, so the mocked settings are filled in midway.
 */
import { createNativeExactPeerTunnel } from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { AccountProfileVault } from "@zanvo/zoda/authV3/vault/profileVault";
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { RTCIceCandidate } from "werift";
import { createAccountServer } from "../../dev/platform/accountServer";
import {
  createComputerAccount,
  createDevicePairings,
  offerDevicePairing,
} from "../../dev/platform/devicePairings";
import { startPairedComputer } from "../../dev/platform/pairedComputer";
import { LoopbackConnection } from "../../dev/platform/pairedComputerLink";
import { createPairingRelay } from "../../dev/platform/pairingRelay";
import { serve } from "../../dev/platform/serve";
import { createSignalingService } from "../../dev/platform/signalingService";
import { claimCloudPairingMailbox } from "./cloudPairingRelay";
import { COMPUTER_SERVER, claimDevicePairing } from "./devicePairingClaim";

/**
 * Vitest moves `vi.mock` above the imports, so the object its factory uses must be hoisted too.
 * The test changes the fields of this one object, because the mocked module holds a reference to
 * it.
 */
const settings = vi.hoisted(() => ({
  signalingEndpoint: "",
  stunServers: [],
  pairingRelayUrl: "",
}));
vi.mock("@zanvo/zoda/platform/buildSettings", () => ({ buildSettings: settings }));

const closers: (() => unknown)[] = [];

beforeAll(() => {
  // Copies the given fields onto itself, which makes it a plain holder of a description.
  class SessionDescription {
    constructor(description: object) {
      Object.assign(this, description);
    }
  }
  vi.stubGlobal("RTCPeerConnection", LoopbackConnection);
  vi.stubGlobal("RTCSessionDescription", SessionDescription);
  vi.stubGlobal("RTCIceCandidate", RTCIceCandidate);
});

afterAll(async () => {
  // Closes in reverse order of starting, one at a time, so the tunnel goes before the computer and
  // the server.
  for (const close of closers.reverse()) await close();
  clearDefaultZanvoZodaHost();
  vi.unstubAllGlobals();
});

it("pairs by a typed code over a real peer connection, and signs in over WebRTC afterwards", async () => {
  const accountServer = createAccountServer({
    // A function, because the signaling endpoint is still empty here and must be read when a
    // request comes in.
    capabilities: () => ({
      pairedTransports: ["webrtc"],
      pairedSignalingEndpoint: settings.signalingEndpoint,
    }),
  });
  // The server and the paired computer below receive these same two services, so an account
  // created through one is known to the other.
  const services = [accountServer, createDevicePairings(accountServer)];
  const server = await serve([...services, createPairingRelay(), await createSignalingService()]);
  closers.push(server.close);
  settings.signalingEndpoint = `${server.origin.replace("http", "ws")}/connect`;
  settings.pairingRelayUrl = server.origin;

  const account = await createComputerAccount(server.origin);
  const { machine, close } = await startPairedComputer({
    accountContentKey: account.accountContentKey,
    signalingEndpoint: settings.signalingEndpoint,
    serverUrl: COMPUTER_SERVER,
    services,
  });
  closers.push(close);

  const offered = await offerDevicePairing(account, machine, server.origin);
  const claim = await claimDevicePairing(
    await claimCloudPairingMailbox(offered.code),
    undefined,
    async ({ verificationZoda }) => {
      // The codes are compared before the approval, so a mismatch fails the test with the offer
      // still unapproved.
      expect(await offered.verificationCode()).toBe(verificationZoda);
      await offered.approve();
    },
  );

  const vault = new AccountProfileVault();
  const profile = await vault.createProfile({
    serverId: claim.serverIdentity,
    serverUrl: COMPUTER_SERVER,
    accountId: claim.accountId,
    accountName: "Phone",
    protection: "device",
    transportPreference: "webrtc",
    secrets: {
      ...claim,
      signingSeed: claim.deviceSigningSeed,
      cacheEncryptionKey: claim.accountContentKey,
      transportTickets: {},
    },
  });
  const agent = new NativeAccountSessionAgent(profile, vault);
  const tunnel = await createNativeExactPeerTunnel({ profile, agent, machineId: machine.id });
  closers.push(tunnel.close);
  const principal = await tunnel.transport.fetch("/v3/auth/principal");
  // The IDs come from different sides: the account from the computer's setup, the device from the
  // phone's claim.
  expect(await principal.json()).toMatchObject({
    accountId: account.accountId,
    clientDeviceId: claim.pairedWebRtc.clientDeviceId,
  });
});
