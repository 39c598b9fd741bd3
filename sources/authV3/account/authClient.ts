/** The account server client of the browser and desktop builds. */
export type {
  AccountSessionAgent,
  AccountSessionMaterial,
  PreparedSessionProof,
} from "../session/accountSessionAgentTypes";
export type {
  AuthV3AccountResult,
  NewBrowserProfile,
  NewBrowserProfileSecrets,
} from "./browserAccountRecords";
export { createAuthV3Account, recoverAuthV3Account } from "./browserAccounts";
export {
  AuthV3CapabilitiesTimeoutError,
  type CapabilityDiscoveryOptions,
  type CapabilityTraceEvent,
  discoverAuthV3Capabilities,
} from "./capabilityDiscovery";
export { connectAuthV3Device, requestDevicePairing } from "./deviceConnection";
