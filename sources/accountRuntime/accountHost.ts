/** Builds the code host of an open account, whichever way its requests travel. */
import {
  type BootstrappedHost,
  bootstrapStandaloneZanvoZodaHost,
} from "@zanvo/zoda/codeHost/hostBootstrap";
import type { ZanvoZodaHostOptions } from "@zanvo/zoda/codeHost/hostOptions";
import { createStandaloneSyncCryptoFactory } from "@zanvo/zoda/codeHost/syncClient/syncCrypto";
import { createStandaloneAuthoredSubmissionHandleStore } from "@zanvo/zoda/drafts/authoredSubmissionHandleStore";
import {
  deliverAccountNotificationEvent,
  deliverSessionNotificationEvent,
  dismissSessionNotificationEvent,
} from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import type { AccountContentKey } from "./contentKeySealing";

/**
 * The part of the host's options that depends on how requests travel. The caller supplies it, and
 * the rest is the same for every connection.
 */
export type AccountConnection = Pick<
  ZanvoZodaHostOptions,
  | "serverUrl"
  | "fetchImpl"
  | "p2pTunnel"
  | "authenticatedFetchForIdentity"
  | "syncUpdates"
  | "onLockProfile"
>;

/**
 * The host receives the key's methods, not its bytes. Once the caller disposes `contentKey`,
 * reading, sealing and deriving through this host therefore fail with the locked error.
 */
export function bootstrapAccountHost(
  contentKey: AccountContentKey,
  connection: AccountConnection,
): BootstrappedHost {
  // The type is written out because the initializer refers to `bootstrapped` in a closure, which
  // inference cannot resolve.
  const bootstrapped: BootstrappedHost = bootstrapStandaloneZanvoZodaHost({
    ...connection,
    // The connection authorizes every request itself.
    accessToken: null,
    serverPersistence: true,
    accountContentKey: contentKey.read,
    // `seal` throws synchronously for a locked account or a bad recipient key. The async wrapper
    // turns that into a rejection.
    sealAccountContentKey: async (recipientKey) => contentKey.seal(recipientKey),
    // The machines are read at each call, so a bundle covers those known at that moment. It must
    // not run before the bootstrap has returned, since `bootstrapped` is unassigned until then.
    sealDevicePairingBundle: async (recipientKey, machineId) =>
      contentKey.sealPairingBundle(
        recipientKey,
        bootstrapped.host.store.getSnapshot().machines,
        machineId,
      ),
    syncCrypto: createStandaloneSyncCryptoFactory(async () => ({
      Encryption: { create: contentKey.createEncryption },
    })),
    authoredSubmissionHandles: createStandaloneAuthoredSubmissionHandleStore(),
    deliverSessionNotification: deliverSessionNotificationEvent,
    dismissSessionNotification: dismissSessionNotificationEvent,
    deliverAccountNotification: deliverAccountNotificationEvent,
  });
  return bootstrapped;
}
