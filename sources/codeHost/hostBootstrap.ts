import { clearDefaultZanvoZodaHost, setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { ZanvoZodaHostOptions } from "./hostOptions";
import { createStandaloneZanvoZodaHost } from "./standaloneHost";

export interface BootstrappedHost {
  readonly host: StandaloneZanvoZodaHost;
  /** Only unregisters the host, and spares a successor. Call `clearAccountData` first. */
  dispose(): void;
}

/** Builds a host and makes it the process-wide default. */
export function bootstrapStandaloneZanvoZodaHost(
  options: ZanvoZodaHostOptions = {},
): BootstrappedHost {
  const host = createStandaloneZanvoZodaHost(options);
  setDefaultZanvoZodaHost(host);
  return { host, dispose: () => clearDefaultZanvoZodaHost(host) };
}
