/** The public API of device pairing. */
export {
  type CloudPairingMailbox,
  claimCloudPairingMailbox,
  createPairingRelaySession,
  type PairingRelaySession,
  publishCloudPairingMailbox,
  resolvePairingRelayUrl,
} from "./cloudPairingRelay";
export {
  approveDevicePairing,
  buildDevicePairingOobPayload,
  cancelDevicePairing,
  createDevicePairing,
  type DevicePairingRecord,
  getDevicePairing,
} from "./devicePairing";
export { type DevicePairingOobPayload, pairingPayloadToDeepLink } from "./devicePairingOffer";
export {
  buildLanPairingBeaconEnvelope,
  discoverLanPairingPayload,
  isNativeLanPairingListenerAvailable,
  LAN_PAIRING_MAGIC,
  LAN_PAIRING_UDP_PORT,
  LAN_PAIRING_VERSION,
  type LanPairingBeacon,
  type LanPairingBeaconEnvelope,
  lanPairingProbeUrls,
  listenForNativeLanPairingBeacon,
  listLanPairingBeacons,
  parseLanPairingBeaconDatagram,
  publishLanPairingBeacon,
  startLanPairingBeacon,
} from "./lanPairing";
export {
  type ClaimantTranscript,
  deriveCloudPairingZoda,
  derivePairingTranscriptZoda,
} from "./pairingCodes";
