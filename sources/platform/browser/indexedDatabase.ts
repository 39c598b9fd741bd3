export interface IndexedDatabase<StoreName extends string> {
  /** Runs one request in a transaction of its own, and resolves once that has committed. */
  request<Result>(
    storeName: StoreName,
    mode: IDBTransactionMode,
    operation: (store: IDBObjectStore) => IDBRequest,
  ): Promise<Result>;
  /** Runs several writes atomically. `operation` must not await: a transaction closes when idle. */
  write(
    storeNames: readonly StoreName[],
    operation: (store: (name: StoreName) => IDBObjectStore) => void,
  ): Promise<void>;
}

/** A browser database that opens on first use. */
export function indexedDatabase<const StoreName extends string>(
  name: string,
  version: number,
  storeNames: readonly StoreName[],
): IndexedDatabase<StoreName> {
  let connection: Promise<IDBDatabase> | undefined;

  function open(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      const opening = indexedDB.open(name, version);
      opening.onupgradeneeded = () => {
        for (const storeName of storeNames) {
          if (opening.result.objectStoreNames.contains(storeName)) continue;
          opening.result.createObjectStore(storeName);
        }
      };
      opening.onsuccess = () => {
        // An open connection would block another window that upgrades or deletes the database.
        opening.result.onversionchange = () => {
          opening.result.close();
          connection = undefined;
        };
        // The browser closes the connection itself when the person clears the site's data.
        opening.result.onclose = () => {
          connection = undefined;
        };
        resolve(opening.result);
      };
      opening.onerror = () => reject(opening.error);
    });
  }

  async function transact<Result>(
    names: readonly StoreName[],
    mode: IDBTransactionMode,
    operation: (transaction: IDBTransaction) => Result,
  ): Promise<Result> {
    connection ??= open().catch((error: unknown) => {
      connection = undefined;
      throw error;
    });
    const transaction = (await connection).transaction(names, mode);
    return new Promise((resolve, reject) => {
      // A transaction that a full disk interrupts reports an error, but never that it was aborted.
      transaction.onerror = transaction.onabort = ({ target }) =>
        reject((target as IDBRequest | IDBTransaction).error);
      try {
        const result = operation(transaction);
        transaction.oncomplete = () => resolve(result);
      } catch (error) {
        reject(error);
        transaction.abort();
      }
    });
  }

  return {
    async request(storeName, mode, operation) {
      const request = await transact([storeName], mode, (transaction) =>
        operation(transaction.objectStore(storeName)),
      ).catch(refuse);
      return request.result;
    },
    write: (names, operation) =>
      transact(names, "readwrite", (transaction) =>
        operation((storeName) => transaction.objectStore(storeName)),
      ).catch(refuse),
  };
}

/** The browser's own words are for developers, and their names are those of failures in its cryptography. */
function refuse(cause: unknown): never {
  throw new Error("This browser’s storage failed. It may be full or blocked.", { cause });
}
