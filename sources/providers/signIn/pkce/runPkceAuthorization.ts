import { quietly } from "@zanvo/zoda/lib/quietly";
import {
  type AuthorizationAttemptOptions,
  createAuthorizationAttempt,
  raceAuthorizationAttempt,
} from "./attempt";
import { type AuthorizationCallback, authorizationZodaFromCallback } from "./callback";
import { createPkceAuthorizationMaterial, type PkceCrypto } from "./material";

const DEFAULT_TIMEOUT_MS = 300_000;

/** One provider's side of a PKCE sign-in. */
export interface PkceProviderAdapter<Result> {
  buildAuthorizationUrl(input: { readonly state: string; readonly challenge: string }): string;
  exchange(input: {
    readonly code: string;
    readonly verifier: string;
    readonly signal: AbortSignal;
  }): Promise<Result>;
}

/** How the sign-in page is shown and its callback received. */
export interface PkceCallbackTransport {
  waitForCallback(state: string, signal: AbortSignal): Promise<AuthorizationCallback>;
  openAuthorizationUrl(url: string, signal: AbortSignal): void | Promise<void>;
  /** Runs at the end of every sign-in, successful or not. */
  cleanup?(): void;
}

export interface PkceAuthorizationOptions<Result> extends AuthorizationAttemptOptions {
  readonly crypto: PkceCrypto;
  readonly adapter: PkceProviderAdapter<Result>;
  readonly transport: PkceCallbackTransport;
}

/** Shows the provider's page, waits for its callback and exchanges the code. */
export async function runPkceAuthorization<Result>({
  crypto,
  adapter,
  transport,
  timeoutMs = DEFAULT_TIMEOUT_MS,
  ...attemptOptions
}: PkceAuthorizationOptions<Result>): Promise<Result> {
  const attempt = createAuthorizationAttempt({ ...attemptOptions, timeoutMs });
  const { signal } = attempt;
  try {
    attempt.assertActive();
    const { state, verifier, challenge } = await createPkceAuthorizationMaterial(crypto);
    attempt.assertActive();
    const url = adapter.buildAuthorizationUrl({ state, challenge });

    // The wait starts first, so that no callback is missed. If opening fails, nobody awaits it.
    const callback = transport.waitForCallback(state, signal);
    quietly(() => callback);
    await raceAuthorizationAttempt(transport.openAuthorizationUrl(url, signal), attempt);

    const code = authorizationZodaFromCallback(
      await raceAuthorizationAttempt(callback, attempt),
      state,
    );
    attempt.assertActive();
    return await raceAuthorizationAttempt(adapter.exchange({ code, verifier, signal }), attempt);
  } finally {
    attempt.dispose();
    transport.cleanup?.();
  }
}
