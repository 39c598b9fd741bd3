/** The real gate and account runtime around a minimal interface, with probes for what the tests cannot see. */
import "@zanvo/zoda/ui/theme/styleRuntimeSetup";
import { createAuthV3Runtime } from "@zanvo/zoda/accountRuntime/createAuthV3Runtime";
import type { AuthV3Runtime, AuthV3RuntimeOptions } from "@zanvo/zoda/accountRuntime/runtimeTypes";
import { AuthV3RootGate } from "@zanvo/zoda/gate/authV3RootGate";
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { startWithThemePref } from "@zanvo/zoda/ui/theme/zodaThemePreference";
import { type ReactElement, StrictMode } from "react";
import { createRoot } from "react-dom/client";

/** Outlives the lock on purpose, like a reference that some screen forgot to drop. */
let lastOpened: { runtime: AuthV3Runtime; options: AuthV3RuntimeOptions } | undefined;
/**
 * Adds up the calls of each runtime opened on this page and is never reset, so a test compares two
 * readings instead of expecting a fixed number.
 */
let requestCount = 0;
/**
 * Keyed by the array and not by its text, because one key may be decoded several times and each
 * copy has to be checked. Holding the arrays here keeps them readable after the app has dropped
 * them.
 */
const decodedBuffers = new Map<Uint8Array, string>();

const fromBase64 = Uint8Array.fromBase64;
// Keys decoded before this replacement is in place, or by other means than this function, are not
// tracked. The caller gets the very array that is recorded, so a later overwrite of its bytes
// shows up in the map.
Uint8Array.fromBase64 = (text, options) => {
  const bytes = fromBase64(text, options);
  decodedBuffers.set(bytes, text);
  return bytes;
};

/**
 * Passes the options through with a counting agent in place of the real one. `lastOpened` is set
 * once creation has succeeded, so a failed attempt leaves the earlier account in place for the
 * probes.
 */
async function runtimeFactory(options: AuthV3RuntimeOptions): Promise<AuthV3Runtime> {
  const { agent } = options;
  const runtime = await createAuthV3Runtime({
    ...options,
    agent: {
      // Each method is called on `agent` itself, so it keeps its own `this`.
      getSnapshot: () => agent.getSnapshot(),
      subscribe: (listener) => agent.subscribe(listener),
      authorizedFetchForAuthority(...request) {
        // Counted before the call, so a request that fails or never settles counts too.
        requestCount += 1;
        return agent.authorizedFetchForAuthority(...request);
      },
      authorizedFetchForIdentity(...request) {
        requestCount += 1;
        return agent.authorizedFetchForIdentity(...request);
      },
    },
  });
  lastOpened = { runtime, options };
  return runtime;
}

function renderReady({ host }: AuthV3Runtime): ReactElement {
  const account = host.ui?.accountSession;
  return <Button label={`Signed in as ${account?.accountName}`} onPress={account?.openMenu} />;
}

export function mount(followDeviceActiveProfile: boolean): void {
  startWithThemePref();
  const root = document.body.appendChild(document.createElement("div"));
  root.style.cssText = "position: fixed; inset: 0; display: flex";
  createRoot(root).render(
    <StrictMode>
      <AuthV3RootGate {...{ runtimeFactory, renderReady, followDeviceActiveProfile }} />
    </StrictMode>,
  );
}

function opened(): NonNullable<typeof lastOpened> {
  if (!lastOpened) throw new Error("No account was opened on this page.");
  return lastOpened;
}

/** The status of a request by the account that was opened last, or why it failed. */
export function requestStatus(): Promise<number | string> {
  // A rejection becomes its text, so a caller can match on the message. An HTTP error is no
  // rejection and comes back as its number. With no account opened, `opened()` throws before there
  // is a promise.
  return opened()
    .runtime.authorizedFetch("/v3/auth/principal")
    .then(({ status }) => status, String);
}

/** The private keys of the account that was opened last. */
export function accountSecrets(): string[] {
  const { signingSeed, accountContentKey } = opened().options.material;
  return [signingSeed, accountContentKey];
}

/** What is still reachable of the account that was opened last. */
export function accountRemains() {
  const store = opened().runtime.host.store?.getSnapshot();
  // Picks the arrays that were decoded from the last account's key texts. An array counts as
  // cleared when all its bytes are zero: 0, 0, 0 holds nothing, while 0, 7, 0 still does.
  const keyBuffers = [...decodedBuffers].filter(([, text]) => accountSecrets().includes(text));
  return {
    hasDefaultHost: getOptionalDefaultZanvoZodaHost() !== null,
    storedRecords: store ? store.machines.size + store.workspaces.size + store.sessions.size : 0,
    holdsKeyBytes: keyBuffers.some(([bytes]) => bytes.some(Boolean)),
    requestCount,
  };
}

/** Everything that this origin has stored, as text. */
export async function storedText(): Promise<string> {
  const values: unknown[] = [{ ...localStorage }, { ...sessionStorage }, document.cookie];
  // Each database is read store by store and closed again, as an open connection would block a
  // later upgrade or deletion.
  for (const { name = "" } of await indexedDB.databases()) {
    const database = await resultOf(indexedDB.open(name));
    for (const store of database.objectStoreNames) {
      values.push(await resultOf(database.transaction(store).objectStore(store).getAll()));
    }
    database.close();
  }
  // Without the replacer a byte array would be written as an object of numbered entries, and a key
  // stored as bytes would not be found by its base64 text.
  return JSON.stringify(values, (_key, value) =>
    value instanceof Uint8Array ? value.toBase64() : value,
  );
}

function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
