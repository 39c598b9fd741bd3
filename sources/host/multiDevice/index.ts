export { DEVICE_ID_STORAGE_KEY, getOrCreateDeviceId } from "./deviceId";
export { createTunnelTransport, resolveDaemonPeer } from "./meshTunnelTransport";
export {
  createPairedSignalingSigner,
  derivePairedSignalingKeypair,
  PAIRED_SIGNALING_KEY_USAGE,
} from "./pairedSignalingKey";
export { createPeerMesh, type PeerMesh, type PeerMeshOptions } from "./peerMesh";
export { createReconnectingTunnelTransport } from "./reconnectingTunnelTransport";
export { computeReconnectDecision, P2P_RECONNECT_POLICY } from "./reconnectPolicy";
export { createTunnelClient, type TunnelClient } from "./tunnelClient";
export {
  chunkBody,
  decodeBase64,
  encodeBase64,
  MAX_BODY_CHUNK_BYTES,
  parseFrame,
  serializeFrame,
  TUNNEL_CHANNEL_LABEL,
  type TunnelFrame,
} from "./tunnelFrames";
export {
  createTunnelSignalRConnectionOptions,
  createTunnelSignalRHttpClient,
  createTunnelSignalRTransport,
} from "./tunnelSignalR";
export {
  createTunnelTransportForChannel,
  type TunnelTransport,
  toTunnelPath,
} from "./tunnelTransport";
