/*
 * Turns a set of options into the four operations of a sign-in host. It settles where methods and
 * their availability come from, either resolvers given directly or ones built on a catalog loader,
 * and hands them to a dispatcher that does the work. The returned object merely forwards to that
 * dispatcher, unpacking the abort signal from the call options.
 */
import type { ProviderAuthorizationHost } from "@zanvo/zoda/host/providerAuthorization";
import type { ProviderCatalogSnapshot } from "../catalog/catalogTypes";
import { createProviderAuthorizationCatalogResolvers } from "./catalogResolvers";
import {
  ProviderAuthorizationDispatcher,
  type ProviderAuthorizationDispatcherOptions,
  type ProviderAuthorizationResolvers,
} from "./dispatcher";

/** Needs `resolveMethod` or `loadProviderCatalogSnapshot`; a given resolver wins over the catalog's. */
export interface ProviderAuthorizationHostOptions
  extends Omit<ProviderAuthorizationDispatcherOptions, keyof ProviderAuthorizationResolvers>,
    Partial<ProviderAuthorizationResolvers> {
  loadProviderCatalogSnapshot?(): Promise<ProviderCatalogSnapshot>;
}

/** Builds the sign-in service that an account runtime places on the code host's `ui` group. */
export function createProviderAuthorizationHost(
  options: ProviderAuthorizationHostOptions,
): ProviderAuthorizationHost {
  const {
    environmentId,
    capabilities,
    adapters,
    loadProviderCatalogSnapshot: loadSnapshot,
  } = options;
  // Refers to a constant declared further down, which works because nothing calls it before the
  // dispatcher exists; a call during construction would throw.
  const getContext = () => dispatcher.getContext();
  const catalog =
    loadSnapshot && createProviderAuthorizationCatalogResolvers({ loadSnapshot, getContext });
  // The two resolvers are chosen independently, so a custom resolveMethod can be combined with the
  // availability of the catalog.
  const resolveMethod = options.resolveMethod ?? catalog?.resolveMethod;
  if (!resolveMethod) {
    throw new Error("Provider authorization host needs a trusted provider-catalog resolver.");
  }
  const dispatcher: ProviderAuthorizationDispatcher = new ProviderAuthorizationDispatcher({
    environmentId,
    capabilities,
    adapters,
    resolveMethod,
    resolveAvailability: options.resolveAvailability ?? catalog?.resolveAvailability,
  });
  return {
    getContext,
    availability: (request) => dispatcher.availability(request),
    connect: (request, call) => dispatcher.connect(request, call?.signal),
    complete: (request, call) => dispatcher.complete(request, call?.signal),
    cancel: (request, call) => dispatcher.cancel(request, call?.signal),
  };
}
