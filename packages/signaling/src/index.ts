import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { CloudflareSignalingProvider } from "./cloudflareSignalingProvider";
import { MemorySignalingHub, MemorySignalingProvider } from "./memorySignalingProvider";
import type { IceServer } from "./pairedSignalingAuth";
import type { SignalingProvider } from "./signalingProvider";

export { decodeBase64Url, encodeBase64Url } from "./base64url";
export { CloudflareSignalingProvider } from "./cloudflareSignalingProvider";
export {
  MemorySignalingHub,
  type MemorySignalingHubEntry,
  MemorySignalingProvider,
} from "./memorySignalingProvider";
export {
  fetchPairedIceServers,
  type IceServer,
  type PreparedSignalingAuth,
  preparePairedSignalingAuth,
  type SignalingSigner,
} from "./pairedSignalingAuth";
export * from "./signalingProtocol";
export type * from "./signalingProvider";

/** Public STUN servers, used when the signaling service provides no relay. */
export const DEFAULT_ICE_SERVERS: readonly IceServer[] = buildSettings.stunServers.map((urls) => ({
  urls,
}));

const processHub = new MemorySignalingHub();

export function createSignalingProvider(config: {
  readonly kind: string;
  readonly baseUrl?: string | undefined;
}): SignalingProvider {
  switch (config.kind) {
    case "cloudflare":
      return new CloudflareSignalingProvider(config);
    case "memory":
      return new MemorySignalingProvider(processHub);
    default:
      throw new Error(`unknown signaling provider kind: ${config.kind}`);
  }
}
