/** Builds the code host of one account from its groups. Building it sends nothing. */
import {
  isZanvoNativeAvailable,
  zanvoNativeOpenWorkspaceFile,
  zanvoNativeRevealWorkspaceFile,
} from "@zanvo/zoda/desktop/desktopShell";
import { activeAccountId } from "@zanvo/zoda/host/defaultHost";
import type {
  StandaloneZanvoZodaHost,
  ZanvoZodaHostFileReferences,
} from "@zanvo/zoda/host/hostTypes";
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { createLog } from "@zanvo/zoda/lib/log";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import { persistLocalSettings, readPersistedLocalSettings } from "@zanvo/zoda/store/localSettings";
import { createStandaloneZanvoZodaStore } from "@zanvo/zoda/store/zodaStore";
import { createHostAuth } from "./hostAuth";
import type { HostContext } from "./hostContext";
import type { ZanvoZodaHostOptions } from "./hostOptions";
import { createMachineOperations } from "./machineOperations/machineOperations";
import { createHostApi } from "./requests/hostApi";
import { createHostTransport } from "./requests/hostTransport";
import { fetchJsonForIdentity } from "./requests/identityRequests";
import { hydrateAccountBootstrap } from "./resources/bootstrapHydration";
import { createMachineList } from "./resources/machineList";
import { createMachineRecordDecryptorFactory } from "./resources/machineRecords";
import { createWorkspacesGroup } from "./resources/workspacesGroup";
import { createMetadataWrites } from "./sessionsGroup/metadataWrites";
import { createPermissionAnswers } from "./sessionsGroup/permissionAnswers";
import { refreshServedModels } from "./sessionsGroup/servedModelsRefresh";
import { createSessionControl } from "./sessionsGroup/sessionControl";
import { createSessionList } from "./sessionsGroup/sessionList";
import { createSessionMessages } from "./sessionsGroup/sessionMessages";
import { createSessionRuntimeResolver } from "./sessionsGroup/sessionRuntime";
import { createSessionViews } from "./sessionsGroup/sessionViews";
import { createStandaloneSyncClient } from "./syncClient/syncClient";

const log = createLog("code host");

/**
 * Without options the host gets a persisting store of its own and no sync client, because the
 * client needs both serverPersistence and syncCrypto.
 */
export function createStandaloneZanvoZodaHost(
  options: ZanvoZodaHostOptions = {},
): StandaloneZanvoZodaHost {
  const auth = createHostAuth(options);
  // The context and the host need each other, so the context receives a function instead of the
  // host. Calling it before the constant below is assigned would throw.
  const context = createHostContext(options, auth, () => host);
  const getDecryptor = createMachineRecordDecryptorFactory({
    syncCrypto: options.syncCrypto,
    getAccountContentKey: auth.getAccountContentKey,
    readCurrentOwnerScope: context.readCurrentOwnerScope,
  });
  // These three are built outside the host literal because more than one member uses them:
  // clearAccountData must reach the same timers and input streams that the operations opened.
  const views = createSessionViews(context);
  const metadata = createMetadataWrites(context);
  const onMachines = createMachineOperations(context, createSessionRuntimeResolver(context));

  const host: StandaloneZanvoZodaHost = {
    waitForSessionMetadataWrites: metadata.waitForSessionMetadataWrites,
    hydrateAccountBootstrap: (payload, accountId) =>
      hydrateAccountBootstrap(context, getDecryptor, payload, accountId),
    // Per-account work ends before the store is emptied. A release timer left armed would later
    // call leaveSession on a client that may by then serve the next account.
    clearAccountData() {
      onMachines.closeInputStreams();
      views.clear();
      context.syncClient?.stop();
      // Clearing also moves the store's account epoch on. Work of the old account that is still
      // waiting compares that epoch and gives up, even where no owner scope is supplied.
      context.store.getSnapshot().clearAccountData();
    },
    auth,
    authoredSubmissionHandles: options.authoredSubmissionHandles,
    api: context.api,
    machines: { ...createMachineList(context, getDecryptor), ...onMachines.machines },
    workspaces: createWorkspacesGroup(context),
    sessions: {
      ...createSessionList(context),
      ...views.operations,
      ...createSessionMessages(context, metadata.waitForSessionMetadataWrites),
      patchSessionMetadata: metadata.patchSessionMetadata,
      refreshServedModels: (sessionId) => refreshServedModels(context, sessionId),
      ...createPermissionAnswers(context, metadata),
      ...createSessionControl(context, onMachines.sessions),
      ...onMachines.sessions,
    },
    fileReferences: createFileReferences(options),
    store: context.store,
    ui: options.ui,
  };
  return host;
}

/** `getHost` is first called after the host has been built. */
function createHostContext(
  options: ZanvoZodaHostOptions,
  auth: StandaloneZanvoZodaHost["auth"],
  getHost: () => StandaloneZanvoZodaHost,
): HostContext {
  const { serverPersistence = false, syncCrypto } = options;
  // A store from the options is taken as it is: initialState and localSettingsStorage are then not
  // read here.
  const store = options.store ?? createPersistingStore(options);
  // Reads the scope anew at each call, since a value captured here would go stale when the account
  // or server changes. It fails if called while the host is still being built.
  const readCurrentOwnerScope = () => currentReadOwnerScope(getHost());
  // Looks up options.ui at the time of the error, so a handler set on it later is still found.
  // Without one the error goes to the log instead of being lost.
  const reportError = (message: string, error: unknown): void => {
    if (options.ui?.showError) options.ui.showError(message, error);
    else log.warn(message, error);
  };
  const transport = createHostTransport(options, readCurrentOwnerScope);
  const api = createHostApi({ options, transport, getHost, getAccessToken: auth.getAccessToken });

  // Null unless persistence is on and a crypto factory was supplied. Users of the context have to
  // allow for that, as clearAccountData does with its optional call.
  const syncClient =
    serverPersistence && syncCrypto
      ? createStandaloneSyncClient({
          store,
          readCurrentOwnerScope,
          fetchJson: api.fetchJson,
          getAuthenticatedAccountId: activeAccountId,
          fetchJsonForIdentity: (identity, path, init) =>
            fetchJsonForIdentity(api, identity, path, init),
          getAccessToken: auth.getAccessToken,
          getServerUrl: api.getServerUrl,
          getAccountContentKey: auth.getAccountContentKey,
          crypto: syncCrypto,
          updateTransport: options.syncUpdates,
          fetchImpl: transport.sendDirectly,
          deliverSessionNotification: options.deliverSessionNotification,
          dismissSessionNotification: options.dismissSessionNotification,
          deliverAccountNotification: options.deliverAccountNotification,
          onError: reportError,
        })
      : null;
  return { options, store, serverPersistence, syncClient, api, readCurrentOwnerScope, reportError };
}

function createPersistingStore({
  initialState,
  localSettingsStorage,
}: ZanvoZodaHostOptions): ZanvoZodaStore {
  // Later spreads win. Stored settings {a: 1, b: 2} and initial settings {b: 3} give {a: 1, b: 3}.
  // The merged localSettings must follow the spread of initialState, which would otherwise replace
  // it and drop the stored values.
  const store = createStandaloneZanvoZodaStore({
    ...initialState,
    localSettings: {
      ...readPersistedLocalSettings(localSettingsStorage),
      ...initialState?.localSettings,
    },
  });
  // Saving is attached here, so a store passed in through the options gets none from this code.
  persistLocalSettings(store, localSettingsStorage);
  return store;
}

function createFileReferences(options: ZanvoZodaHostOptions): ZanvoZodaHostFileReferences {
  const localMachineId = options.localExecutionTargetMachineId ?? null;
  // Availability is asked once, while the host is built. Without the native shell the two
  // functions are left out, so a caller can tell from their absence that files cannot be opened or
  // revealed.
  if (!isZanvoNativeAvailable()) return { localMachineId };
  return {
    localMachineId,
    openWorkspaceFile: ({ path, workspaceRoot }) =>
      zanvoNativeOpenWorkspaceFile(path, workspaceRoot),
    revealWorkspaceFile: ({ path, workspaceRoot }) =>
      zanvoNativeRevealWorkspaceFile(path, workspaceRoot),
  };
}
