import {
  registerDefaultZanvoZodaHostProvider,
  unregisterDefaultZanvoZodaHostProvider,
} from "@zanvo/zoda/host/defaultHost";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from "react";

const HostContext = createContext<StandaloneZanvoZodaHost | null>(null);

export interface ZanvoZodaHostProviderProps {
  readonly host: StandaloneZanvoZodaHost;
  readonly children?: ReactNode;
}

/** Hands the host to its subtree and makes it the default host while it is mounted. */
export function ZanvoZodaHostProvider({ host, children }: ZanvoZodaHostProviderProps) {
  const [registration] = useState(() => ({ isMounted: false }));
  if (!registration.isMounted) {
    // React may discard this render without running any effect, and the host would outlive its lock.
    queueMicrotask(() => {
      if (!registration.isMounted) unregisterDefaultZanvoZodaHostProvider(registration);
    });
  }
  // Children resolve the default host during their first render, before any effect has run.
  registerDefaultZanvoZodaHostProvider(registration, host);
  useLayoutEffect(() => {
    registration.isMounted = true;
    registerDefaultZanvoZodaHostProvider(registration, host);
    return () => {
      registration.isMounted = false;
      unregisterDefaultZanvoZodaHostProvider(registration);
    };
  }, [registration, host]);
  return <HostContext.Provider value={host}>{children}</HostContext.Provider>;
}

export function useZanvoZodaHost(): StandaloneZanvoZodaHost {
  const host = useOptionalZanvoZodaHost();
  if (!host)
    throw new Error("ZanvoZodaHostProvider is required before using host-backed zanvo-code APIs.");
  return host;
}

/** The nearest provider's host. It ignores a default host that was set explicitly. */
export function useOptionalZanvoZodaHost(): StandaloneZanvoZodaHost | null {
  return useContext(HostContext);
}
