/** Loads a list from the server into the store, unless the load has been superseded by then. */
import { type ReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import { abortAfter } from "@zanvo/zoda/lib/abort";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import type {
  ResourceLoadRequest,
  ResourceName,
  ResourceSnapshot,
} from "@zanvo/zoda/records/storeSnapshot";
import { type HostContext, isCurrentOwner } from "../hostContext";

/** Later loads share one that is under way, and would share one that the server never answers. */
const LIST_LIMIT_MS = 30_000;

export function ownsResourceLoad(
  context: HostContext,
  resource: ResourceName,
  request: ResourceLoadRequest,
  owner: ReadOwnerScope,
): boolean {
  return (
    isCurrentOwner(context, owner) &&
    context.store.getSnapshot().isCurrentResourceLoad(resource, request)
  );
}

/** A load that lost its ownership neither publishes nor fails: the store's records are newer. */
export async function loadResource<Name extends ResourceName>(
  context: HostContext,
  resource: Name,
  read: (signal: AbortSignal) => Promise<ResourceSnapshot & { readonly resource: Name }>,
): Promise<void> {
  const { store } = context;
  const owner = context.readCurrentOwnerScope();
  const request = store.getSnapshot().beginResourceLoad(resource, owner);
  try {
    const tooLate = (): Error => new Error(`The server did not list the ${resource} in time.`);
    const loaded = await abortAfter(LIST_LIMIT_MS, tooLate, read);
    if (ownsResourceLoad(context, resource, request, owner))
      store.getSnapshot().applyResourceSnapshot(loaded, request);
  } catch (error) {
    if (!ownsResourceLoad(context, resource, request, owner)) return;
    store.getSnapshot().failResourceLoad(resource, error, request);
    throw error;
  }
}

/** Overlapping calls of the returned function share one load while the owner is the same. */
export function sharePerOwner(
  context: HostContext,
  load: () => Promise<void>,
): () => Promise<void> {
  const loads = createSharedOperations<string, void>();
  return () => loads.run(readOwnerScopeKey(context.readCurrentOwnerScope()), load);
}
