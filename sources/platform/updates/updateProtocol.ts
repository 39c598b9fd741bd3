/**
 * Protocol constants shared by the update engine, its loopback endpoint and the computers that
 * serve updates. The header names are dictated by the engine.
 */

/**
 * Signed manifests list their assets under this origin, so the endpoint must listen on this port.
 */
export const MOBILE_UPDATES_LOOPBACK_ORIGIN = "http://127.0.0.1:13041";
export const MOBILE_UPDATES_PATH_PREFIX = "/v3/mobile-updates";

export const UPDATE_PROTOCOL_VERSION = "1";
export const MANIFEST_MEDIA_TYPE = "application/expo+json";
export const SCRIPT_BUNDLE_MEDIA_TYPE = "application/javascript";
/** The id of the publisher's key in every signature. */
export const SIGNING_KEY_ID = "main";

export const ENGINE_HEADER_PREFIX = "expo-";
export const ENGINE_HEADERS = {
  platform: "expo-platform",
  protocolVersion: "expo-protocol-version",
  runtimeVersion: "expo-runtime-version",
  channelName: "expo-channel-name",
  currentUpdateId: "expo-current-update-id",
  manifestFilters: "expo-manifest-filters",
  structuredFieldValuesVersion: "expo-sfv-version",
  signature: "expo-signature",
} as const;

/** Proves to the endpoint that a request comes from this app's engine. It never leaves the phone. */
export const BRIDGE_TOKEN_HEADER = "x-zanvo-mobile-bridge-token";
