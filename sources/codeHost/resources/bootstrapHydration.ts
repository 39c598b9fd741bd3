/** Publishes an account's first snapshot: complete, or not at all. */
import { asRecord } from "@zanvo/zoda/lib/records";
import { RESOURCE_NAMES, type ResourceName } from "@zanvo/zoda/records/storeSnapshot";
import { normalizeSession, rowInClear } from "@zanvo/zoda/sessions/sessionRecord";
import type { HostContext } from "../hostContext";
import { readRequiredArrayPayload, requiredString } from "../syncClient/wireValues";
import { type MachineRecordDecryptorFactory, normalizeMachine } from "./machineRecords";
import { ownsResourceLoad } from "./resourceRefresh";
import { normalizeWorkspace } from "./workspaceRecords";

/** Any refresh that begins meanwhile supersedes the hydration and makes it fail. */
export async function hydrateAccountBootstrap(
  context: HostContext,
  getDecryptor: MachineRecordDecryptorFactory,
  payload: unknown,
  accountId: string,
): Promise<void> {
  const { store } = context;
  // The owner is read before the first await, so every later check compares against the account
  // this hydration began for.
  const owner = context.readCurrentOwnerScope();
  const bootstrap = asRecord(payload);
  // Only the numbers 2 and 3 pass, so a string "3" is refused. An owner without an account id
  // skips the last test. Checking before any load begins leaves the store unchanged on refusal.
  if (
    (bootstrap.authSchema !== 2 && bootstrap.authSchema !== 3) ||
    requiredString(bootstrap, "accountId") !== accountId ||
    (owner.accountId && owner.accountId !== accountId)
  ) {
    throw new Error("Account bootstrap identity mismatch.");
  }

  const begin = (resource: ResourceName) => store.getSnapshot().beginResourceLoad(resource, owner);
  const requests = {
    machines: begin("machines"),
    workspaces: begin("workspaces"),
    sessions: begin("sessions"),
  };
  const owns = (resource: ResourceName): boolean =>
    ownsResourceLoad(context, resource, requests[resource], owner);
  // A missing list throws here, and it is first called inside the try block, so the error fails
  // all the loads begun above.
  const rowsOf = (resource: ResourceName) => readRequiredArrayPayload(bootstrap, resource);
  try {
    const decrypt = await getDecryptor();
    const account = {
      machines: await Promise.all(rowsOf("machines").map((row) => normalizeMachine(row, decrypt))),
      workspaces: rowsOf("workspaces").map(normalizeWorkspace),
      sessions: rowsOf("sessions").map((row) => normalizeSession(rowInClear(row))),
      epoch: owner.runtimeEpoch,
      requests,
    };
    // No await separates the ownership check from the publication, so no other load can begin
    // between them.
    if (!RESOURCE_NAMES.every(owns) || !store.getSnapshot().applyAccountSnapshot(account)) {
      throw new Error("Account bootstrap was superseded before publication.");
    }
  } catch (error) {
    // Loads that now belong to someone else are left alone. After an account change none is owned,
    // and the error reaches only the caller.
    for (const resource of RESOURCE_NAMES.filter(owns))
      store.getSnapshot().failResourceLoad(resource, error, requests[resource]);
    throw error;
  }
}
