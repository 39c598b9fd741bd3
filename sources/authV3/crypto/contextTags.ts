/**
 * The domain-separation tags of the account protocol. Every signature, key derivation and
 * encryption includes one, so that data made for one purpose is not valid for another. Servers,
 * computers and other clients use the same strings and stored records depend on them: never change
 * one. For a new meaning, add a new tag or version.
 */

// Account server: signed statements.
export const NATIVE_ACCOUNT_CREATION_TAG = "zanvo-native-account-creation-v3";
export const NATIVE_ACCOUNT_RECOVERY_TAG = "zanvo-native-account-recovery-v3";
export const BROWSER_ACCOUNT_CREATION_TAG = "zanvo-browser-account-creation-v3";
export const BROWSER_ACCOUNT_RECOVERY_TAG = "zanvo-browser-account-recovery-v3";
export const RECOVERY_BUNDLE_STATEMENT_TAG = "zanvo-recovery-bundle-request-v3";

// Recovery key: the keys derived from it.
export const RECOVERY_SIGNING_KEY_TAG = "zanvo-recovery-signing-key-v3";
export const RECOVERY_ENCRYPTION_KEY_TAG = "zanvo-recovery-encryption-key-v3";

// Profile vault: associated data for its encryption.
export const PROFILE_PAYLOAD_TAG = "zanvo-profile-payload-v3";
export const PROFILE_UNLOCK_KEY_TAG = "zanvo-profile-unlock-key-v3";
export const PROFILE_PASSKEY_TAG = "zanvo-profile-passkey-v3";
export const PROFILE_WRAPPED_KEY_TAG = "zanvo-profile-wrapped-key-v3";
export const PROFILE_PIN_PEPPER_TAG = "zanvo-pin-pepper-v3";
export const PROFILE_ATTEMPT_STATE_TAG = "zanvo-profile-attempt-state-v3";

// Pairing codes: the first item of the hash input.
export const PAIRING_TRANSCRIPT_TAG = "zanvo-device-pairing-transcript-v1";
export const CLOUD_PAIRING_TAG = "zanvo-cloud-pairing-mailbox-id-v1";

// Protected tunnel: the handshake, the key derivations and each frame.
export const TUNNEL_BINDING_TAG = "zanvo-protected-tunnel-binding-v3";
export const TUNNEL_HANDSHAKE_TAG = "zanvo-protected-tunnel-handshake-v3";
export const TUNNEL_FRAME_TAG = "zanvo-protected-tunnel-frame-v3";
export const TUNNEL_HANDSHAKE_KEY_TAG = "zanvo-protected-tunnel-handshake-key-v3";
export const TUNNEL_CLIENT_KEY_TAG = "zanvo-protected-tunnel-client-to-machine-key-v3";
export const TUNNEL_MACHINE_KEY_TAG = "zanvo-protected-tunnel-machine-to-client-key-v3";

// Workflow designer: the signed statement that redeems an activation.
export const WORKFLOW_CREATOR_ACTIVATION_TAG = "zanvo-workflow-creator-activation-proof-v1";
