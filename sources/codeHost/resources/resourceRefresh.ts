/** Loads a list from the server into the store, unless the load has been superseded by then. */
import { type ReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import type {
  ResourceLoadRequest,
  ResourceName,
  ResourceSnapshot,
} from "@zanvo/zoda/records/storeSnapshot";
import { type HostContext, isCurrentOwner } from "../hostContext";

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
  read: () => Promise<ResourceSnapshot & { readonly resource: Name }>,
): Promise<void> {
  const { store } = context;
  const owner = context.readCurrentOwnerScope();
  const request = store.getSnapshot().beginResourceLoad(resource, owner);
  try {
    const loaded = await read();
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
