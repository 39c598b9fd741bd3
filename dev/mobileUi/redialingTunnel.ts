/** Keeps a tunnel to the paired computer: one that has lost a frame never recovers, so it is replaced. */
import { log } from "@zanvo/zoda/accountRuntime/accountData";
import {
  createNativeExactPeerTunnel,
  type ExactPeerTunnelOptions,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import type { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import type { TunnelTransport } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { isAbortError, onAbort } from "@zanvo/zoda/lib/abort";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";

export interface RedialingTunnel extends Pick<TunnelTransport, "fetch" | "syncUpdates"> {
  readonly fetchForIdentity: NativeAccountSessionAgent["authorizedFetchForIdentity"];
}

/** The signal closes the tunnel. A failed request is not repeated; later ones wait for the new tunnel. */
export async function openRedialingTunnel(
  options: ExactPeerTunnelOptions & { readonly signal: AbortSignal },
): Promise<RedialingTunnel> {
  const { agent, signal } = options;
  let closeTunnel = (): void => undefined;
  let isRedialing = false;

  async function dial(): Promise<TunnelTransport> {
    closeTunnel();
    const tunnel = await createNativeExactPeerTunnel({ ...options, onError: log.warn });
    const stopListening = onAbort(signal, tunnel.close);
    closeTunnel = () => {
      stopListening();
      tunnel.close();
    };
    return tunnel.transport;
  }

  function redial(): void {
    if (isRedialing || signal.aborted) return;
    isRedialing = true;
    isTunnelUp.set(false);
    agent.holdRequestsUntil(
      dial()
        .then(() => isTunnelUp.set(true))
        .finally(() => {
          isRedialing = false;
        }),
    );
  }

  function redialOnFailure(request: Promise<Response>, init?: RequestInit): Promise<Response> {
    return request.catch((error: unknown) => {
      if (!isAbortError(error) && !init?.signal?.aborted) redial();
      throw error;
    });
  }

  // Polling and the agent both outlive the tunnel that they began with.
  const { syncUpdates } = await dial();
  isTunnelUp.set(true);
  return {
    syncUpdates,
    fetch: (input, init) => redialOnFailure(agent.authorizedFetch(input, init), init),
    fetchForIdentity: (authority, identity, path, init) =>
      redialOnFailure(agent.authorizedFetchForIdentity(authority, identity, path, init), init),
  };
}
