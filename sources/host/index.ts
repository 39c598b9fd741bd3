/** The code host's import surface. Folders below the host import the modules themselves instead. */
export * from "@zanvo/zoda/codeHost/hostAdapters";
export {
  createStandaloneSyncCryptoFactory,
  createStandaloneZanvoZodaHost,
  createStandaloneZanvoZodaStore,
  emitStandaloneSyncPtyEvent,
  onStandaloneSyncFileSystemChange,
  onStandaloneSyncPtyEvent,
} from "@zanvo/zoda/codeHost/standalone";
export {
  useOptionalZanvoZodaHost,
  useZanvoZodaHost,
  ZanvoZodaHostProvider,
} from "@zanvo/zoda/hooks/hostProvider";
export {
  StoreSubscriptionsFrozenProvider,
  storage,
  useAllMachines,
  useAllSessions,
  useAllWorkspaces,
  useChildSessions,
  useIsDataReady,
  useLocalSettings,
  useMachine,
  useResourceLoadState,
  useSession,
  useSessionMessages,
  useSessionStreamingText,
  useSessionsSelector,
  useSessionTurnUsage,
  useSessionZodaUsage,
  useWorkspace,
  useZanvoZodaStorage,
} from "@zanvo/zoda/hooks/storeHooks";
export {
  machineIsOnline,
  machineRuntimeDaemonPort,
  machineRuntimeIsOnline,
  machineRuntimeIsReady,
  machineRuntimeScreenUrl,
  machineRuntimeSummary,
  machineRuntimeSupportsOperation,
  machineRuntimeSupportsScreenCapture,
  machineRuntimeToHealthStatus,
} from "@zanvo/zoda/records/machineRuntimeReaders";
export {
  deriveMachineRuntimeState,
  normalizeMachineRuntimeState,
  withMachineRuntimeState,
} from "@zanvo/zoda/records/machineRuntimeState";
export {
  deduplicatePhysicalMachines,
  physicalMachineIdentity,
} from "@zanvo/zoda/records/physicalMachines";
export { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
export * from "@zanvo/zoda/sync/ops/machineOps";
export {
  activeAccountId,
  clearDefaultZanvoZodaHost,
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
  setDefaultZanvoZodaHost,
} from "./defaultHost";
export type * from "./hostTypes";
export {
  discardResponseBody,
  getOptionalZanvoZodaAccessToken,
  getRequiredZanvoZodaAccessToken,
  getZanvoZodaServerUrl,
  getZanvoZodaServerUrlSync,
  zanvoZodaAuthHeaders,
  zanvoZodaFetch,
} from "./http";
export {
  defaultCwdForTargetMode,
  descriptionForTargetMode,
  getEmbeddedExecutionTarget,
  hasEmbeddedExecutionTarget,
  isEmbeddedExecutionMachine,
  labelForTargetMode,
  machineIdForTargetMode,
  machineIdSupportsTypedPath,
  machineSupportsTargetOperation,
  resolveTargetRuntimeForMachine,
  resolveTargetRuntimeForSession,
  TARGET_OPERATION_LLM_MODELS,
  TARGET_OPERATION_SESSION_RESUME,
  TARGET_OPERATION_SESSION_START,
  targetModeForMachineId,
  targetModeSupportsTypedPath,
} from "./targetOperations";
