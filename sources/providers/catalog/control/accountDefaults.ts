import { createListeners } from "@zanvo/zoda/lib/store";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";

const DEFAULTS_PATH = "/v1/account/defaults";

const updates = createListeners<[saved: unknown]>();

/** The listener receives the defaults that this client has just saved. */
export const subscribeAccountDefaultsUpdates = updates.subscribe;

export async function getAccountDefaults(): Promise<unknown> {
  return requestJson(DEFAULTS_PATH);
}

export async function setAccountDefaults(defaults: unknown): Promise<unknown> {
  const saved = await requestJson(DEFAULTS_PATH, withJson("PUT", defaults));
  emitControlInvalidation({
    topic: "entities",
    entityType: "account-defaults",
    reason: "local-account-defaults-update",
  });
  updates.emit(saved);
  return saved;
}
