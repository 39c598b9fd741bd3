/** Lets a test see what the built client keeps of an account, without any hook in the client itself. */
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";

declare global {
  var accountProbes: {
    /** The status of a request by the account that was opened last, or why it failed. */
    requestStatus(): Promise<number | string>;
    /** The private keys that the page has handed to the worker. */
    secrets(): string[];
    /** What is still reachable of the account that was opened last. */
    remains(): {
      hasDefaultHost: boolean;
      storedRecords: number;
      holdsKeyBytes: boolean;
      workerCalls: number;
    };
    /** Everything that this origin has stored, as text. */
    storedText(): Promise<string>;
  };
}

/** Runs in the page before the client does, so it must not refer to anything outside itself. */
export function installAccountProbes(): void {
  const secrets = new Set<string>();
  let workerCalls = 0;
  const { postMessage } = MessagePort.prototype;
  MessagePort.prototype.postMessage = function (this: MessagePort, message) {
    if (message?.command) workerCalls += 1;
    const { signingSeed, accountContentKey } = message?.payload ?? {};
    if (signingSeed) secrets.add(signingSeed).add(accountContentKey);
    postMessage.call(this, message);
  };

  // Every key-sized buffer is kept, so that a copy which was dropped without wiping shows up too.
  const keyBuffers: Uint8Array[] = [];
  function watch<Bytes extends Uint8Array>(bytes: Bytes): Bytes {
    if (bytes.length === 32) keyBuffers.push(bytes);
    return bytes;
  }
  const { fromBase64 } = Uint8Array;
  Uint8Array.fromBase64 = (text, options) => watch(fromBase64(text, options));
  globalThis.Uint8Array = new Proxy(Uint8Array, {
    construct: (target, values, newTarget) => watch(Reflect.construct(target, values, newTarget)),
  });
  Uint8Array.prototype.constructor = Uint8Array;

  // `lastHost` outlives the lock on purpose, like a reference that some screen forgot to drop.
  let lastHost: ZanvoZodaHost | null = null;
  let defaultHost: ZanvoZodaHost | null = null;
  const providerHosts = new Map();
  Reflect.set(globalThis, "__zanvoZodaDefaultHostState__", {
    providerHosts,
    get host() {
      return defaultHost;
    },
    set host(host) {
      defaultHost = host;
      lastHost = host ?? lastHost;
    },
  });

  const resultOf = <Result>(request: IDBRequest<Result>) =>
    new Promise<Result>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });

  globalThis.accountProbes = {
    requestStatus: async () =>
      lastHost?.api
        .fetch?.(`/v3/auth/principal?unshared=${crypto.randomUUID()}`)
        .then(({ status }) => status, String) ?? "No account was opened.",
    secrets: () => [...secrets],
    remains() {
      const store = lastHost?.store?.getSnapshot();
      return {
        hasDefaultHost: defaultHost !== null || providerHosts.size > 0,
        storedRecords: store
          ? store.machines.size + store.workspaces.size + store.sessions.size
          : 0,
        holdsKeyBytes: keyBuffers.some(
          (bytes) => bytes.length > 0 && secrets.has(bytes.toBase64()),
        ),
        workerCalls,
      };
    },
    async storedText() {
      const values: unknown[] = [{ ...localStorage }, { ...sessionStorage }, document.cookie];
      for (const { name = "" } of await indexedDB.databases()) {
        const database = await resultOf(indexedDB.open(name));
        for (const store of database.objectStoreNames) {
          values.push(await resultOf(database.transaction(store).objectStore(store).getAll()));
        }
        database.close();
      }
      return JSON.stringify(values, (_key, value) =>
        value instanceof Uint8Array ? value.toBase64() : value,
      );
    },
  };
}
