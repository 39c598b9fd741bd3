/** What an account runtime imports to build a host. */
export {
  formatScopeList,
  missingScopes,
  ZANVO_ZODA_DAEMON_SCOPES,
  ZANVO_ZODA_MOBILE_SCOPES,
} from "@zanvo/zoda/host/clientScopes";
export { createStandaloneSignalRSyncUpdates } from "@zanvo/zoda/realtime/controlHub";
export { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";
export { bootstrapStandaloneZanvoZodaHost } from "./hostBootstrap";
export type { ZanvoZodaHostOptions } from "./hostOptions";
export {
  createDaemonTerminalTransport,
  isCommandTerminalSessionTransport,
} from "./machineOperations/terminalTransport";
export { createStandaloneZanvoZodaHost } from "./standaloneHost";
export {
  emitStandaloneSyncPtyEvent,
  onStandaloneSyncFileSystemChange,
  onStandaloneSyncPtyEvent,
} from "./syncClient/realtime/standaloneSyncEvents";
export { createStandaloneSyncCryptoFactory } from "./syncClient/syncCrypto";
