/** Works out which of the account's machines is this computer. Desktop shell only. */
import type { AccountAuthority } from "@zanvo/zoda/accountAgent/workerProtocol";
import type { ConfiguredLocalCellIdentity } from "@zanvo/zoda/desktop/desktopShell";
import type { StatusMachineBinding } from "@zanvo/zoda/host/accountServices";
import { asRecord } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";

type PartialAuthority = { readonly [Field in keyof AccountAuthority]?: string | null };

interface AccountSnapshot extends PartialAuthority {
  readonly state: string;
  readonly bootstrap?: unknown;
}

export interface StatusMachineOptions {
  readonly authority: AccountAuthority;
  readonly bootstrapAuthority: AccountAuthority;
  readonly bootstrap: unknown;
  getAccountSnapshot(): AccountSnapshot;
  subscribeAccount(listener: (snapshot: AccountSnapshot) => void): () => void;
  readConfiguredCell(): Promise<ConfiguredLocalCellIdentity | null>;
  readBootstrap(signal: AbortSignal): Promise<unknown>;
}

export function sameStatusMachineAccount(left: PartialAuthority, right: PartialAuthority): boolean {
  return (
    left.profileId === right.profileId &&
    left.accountId === right.accountId &&
    serverOf(left) === serverOf(right)
  );
}

export function createStatusMachineBinding(options: StatusMachineOptions): StatusMachineBinding {
  const { authority } = options;
  const machineId = createStore<string | null>(null);
  let publishedHostInstanceId: string | null = null;
  /** Only the newest resolution may publish; aborting it makes it stale. */
  let resolution: AbortController | null = null;
  let disposed = false;

  const owns = (snapshot: AccountSnapshot): boolean =>
    snapshot.state === "ready" && sameStatusMachineAccount(snapshot, authority);
  const isOwned = (): boolean => !disposed && owns(options.getAccountSnapshot());

  function clear(): void {
    resolution?.abort();
    machineId.set(null);
  }

  async function resolve(loadBootstrap: (signal: AbortSignal) => unknown): Promise<void> {
    if (!isOwned()) return;
    resolution?.abort();
    resolution = new AbortController();
    const { signal } = resolution;
    const isCurrent = (): boolean => !signal.aborted && isOwned();
    try {
      const cell = await options.readConfiguredCell();
      if (!isCurrent()) return;
      if (!cell || cell.apiOrigin !== serverOf(authority)) return machineId.set(null);
      if (publishedHostInstanceId !== cell.hostInstanceId) machineId.set(null);
      // A listener may have invalidated the binding just now.
      if (!isCurrent()) return;
      const bootstrap = await loadBootstrap(signal);
      if (!isCurrent()) return;
      publishedHostInstanceId = cell.hostInstanceId;
      machineId.set(readMachineId(bootstrap, authority.accountId, cell));
    } catch {
      if (isCurrent()) machineId.set(null);
    }
  }

  let wasOwned = isOwned();
  const unsubscribe = options.subscribeAccount((snapshot) => {
    const becameOwned = !wasOwned && owns(snapshot);
    wasOwned = owns(snapshot);
    if (!wasOwned) clear();
    else if (becameOwned) void resolve(() => snapshot.bootstrap);
  });
  if (sameStatusMachineAccount(options.bootstrapAuthority, authority))
    void resolve(() => options.bootstrap);

  return {
    getSnapshot: machineId.getSnapshot,
    subscribe: machineId.subscribe,
    refresh: () => resolve(options.readBootstrap),
    invalidate(id) {
      const published = machineId.getSnapshot();
      if (published === null || !id || id === published) clear();
    },
    dispose() {
      disposed = true;
      unsubscribe();
      clear();
    },
  };
}

function serverOf({ serverUrl }: PartialAuthority): string | null {
  return serverUrl?.replace(/\/$/, "") ?? null;
}

function readMachineId(
  bootstrap: unknown,
  accountId: string,
  cell: ConfiguredLocalCellIdentity,
): string | null {
  const record = asRecord(bootstrap);
  if (record.authSchema !== 3 || record.accountId !== accountId) return null;
  const { hostInstanceId, machineId } = asRecord(record.localMachine);
  if (hostInstanceId !== cell.hostInstanceId || typeof machineId !== "string") return null;
  return machineId !== "" && machineId.length <= 256 && machineId === machineId.trim()
    ? machineId
    : null;
}
