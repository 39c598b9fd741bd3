/** Installed phones, computers and stored records depend on these texts: a failure here cuts them off. */
import {
  buildHandshakeMessage,
  buildPeerIdentityMessage,
  buildPrincipalIdentityMessage,
} from "@zanvo/signaling";
import { derivePairedSignalingKeypair } from "@zanvo/zoda/host/multiDevice/pairedSignalingKey";
import { encodeHex } from "@zanvo/zoda/lib/bytes";
import { expect, test } from "vitest";
import * as tags from "./contextTags";

// Renaming or changing a tag breaks this test, and so does adding a tag without listing it here,
// because the whole set of exports is compared.
test("the context tags are those that peers and stored records use", () => {
  // The spread turns the module namespace into a plain object, which toEqual can compare key by
  // key with the literal.
  expect({ ...tags }).toEqual({
    NATIVE_ACCOUNT_CREATION_TAG: "zanvo-native-account-creation-v3",
    NATIVE_ACCOUNT_RECOVERY_TAG: "zanvo-native-account-recovery-v3",
    BROWSER_ACCOUNT_CREATION_TAG: "zanvo-browser-account-creation-v3",
    BROWSER_ACCOUNT_RECOVERY_TAG: "zanvo-browser-account-recovery-v3",
    RECOVERY_BUNDLE_STATEMENT_TAG: "zanvo-recovery-bundle-request-v3",
    RECOVERY_SIGNING_KEY_TAG: "zanvo-recovery-signing-key-v3",
    RECOVERY_ENCRYPTION_KEY_TAG: "zanvo-recovery-encryption-key-v3",
    PROFILE_PAYLOAD_TAG: "zanvo-profile-payload-v3",
    PROFILE_UNLOCK_KEY_TAG: "zanvo-profile-unlock-key-v3",
    PROFILE_PASSKEY_TAG: "zanvo-profile-passkey-v3",
    PROFILE_WRAPPED_KEY_TAG: "zanvo-profile-wrapped-key-v3",
    PROFILE_PIN_PEPPER_TAG: "zanvo-pin-pepper-v3",
    PROFILE_ATTEMPT_STATE_TAG: "zanvo-profile-attempt-state-v3",
    PAIRING_TRANSCRIPT_TAG: "zanvo-device-pairing-transcript-v1",
    CLOUD_PAIRING_TAG: "zanvo-cloud-pairing-mailbox-id-v1",
    TUNNEL_BINDING_TAG: "zanvo-protected-tunnel-binding-v3",
    TUNNEL_HANDSHAKE_TAG: "zanvo-protected-tunnel-handshake-v3",
    TUNNEL_FRAME_TAG: "zanvo-protected-tunnel-frame-v3",
    TUNNEL_HANDSHAKE_KEY_TAG: "zanvo-protected-tunnel-handshake-key-v3",
    TUNNEL_CLIENT_KEY_TAG: "zanvo-protected-tunnel-client-to-machine-key-v3",
    TUNNEL_MACHINE_KEY_TAG: "zanvo-protected-tunnel-machine-to-client-key-v3",
    WORKFLOW_CREATOR_ACTIVATION_TAG: "zanvo-workflow-creator-activation-proof-v1",
  });
});

// These texts come from other packages, so an edit there that would break existing peers shows up
// here.
test("the signaling statements and key are those that peers use", async () => {
  const handshake = { accountPublicKey: "key", timestampMs: 1 };
  const identity = { protocolVersion: 4, peerKind: "client", capabilities: [] } as const;
  // The signed text has the timestamp before the key, although the function takes the key first.
  expect(buildHandshakeMessage("key", 1)).toBe("zanvo-signaling-handshake-v4\n1\nkey");
  // Only the first line is fixed here. The newline in the pattern ends the tag, so a longer
  // version such as "v40" would not match.
  expect(buildPeerIdentityMessage(handshake, "device", identity)).toMatch(
    /^zanvo-signaling-peer-identity-v4\n/,
  );
  expect(buildPrincipalIdentityMessage("device", identity)).toMatch(
    /^zanvo-signaling-principal-identity-v4\n/,
  );
  // A fixed input of 32 bytes, each with value 1, makes the derivation repeatable. The public key
  // below therefore pins the whole derivation: a change to any step of it gives another key.
  const { publicKey } = await derivePairedSignalingKeypair(new Uint8Array(32).fill(1));
  expect(encodeHex(publicKey)).toBe(
    "fbf2eb0cf3a0e0db87fa5cc0ed8273c42ed5d1a876782dc4a9176d5501ab6fd6",
  );
});
