/** Keeps a tunnel to the paired computer: one that has lost a frame never recovers, so it is replaced. */
import { log } from "@zanvo/zoda/accountRuntime/accountData";
import {
  createNativeExactPeerTunnel,
  type ExactPeerTunnelOptions,
} from "@zanvo/zoda/authV3/nativeExactPeerTunnel";
import type { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { ReconnectingTunnelPollingUpdateTransport } from "@zanvo/zoda/host/multiDevice/reconnectingSyncUpdates";
import type { TunnelTransport } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { isAbortError, onAbort } from "@zanvo/zoda/lib/abort";
import { createListeners } from "@zanvo/zoda/lib/store";
import { isTunnelUp } from "@zanvo/zoda/realtime/tunnelState";

export interface RedialingTunnel extends Pick<TunnelTransport, "fetch" | "syncUpdates"> {
  readonly fetchForIdentity: NativeAccountSessionAgent["authorizedFetchForIdentity"];
}

/** The signal closes the tunnel. A failed request is not repeated; later ones wait for the new tunnel. */
export async function openRedialingTunnel(
  options: ExactPeerTunnelOptions & { readonly signal: AbortSignal },
): Promise<RedialingTunnel> {
  const { agent, signal } = options;
  // Does nothing until the first dial succeeds, so dial can call it without a check.
  let closeTunnel = (): void => undefined;
  let isRedialing = false;
  let transport: TunnelTransport | null = null;
  const replacements = createListeners<[]>();

  // Closes the former tunnel before it opens the next. If the dial fails, transport still holds
  // the former one, and the next failed request starts another dial.
  async function dial(): Promise<void> {
    closeTunnel();
    const tunnel = await createNativeExactPeerTunnel({
      ...options,
      onError: log.warn,
      onSilence(isSilent) {
        // During a redial the state stays false, whatever a tunnel reports about its silence.
        if (!isRedialing) isTunnelUp.set(!isSilent);
      },
    });
    const stopListening = onAbort(signal, tunnel.close);
    // Also removes the abort listener, so replaced tunnels do not pile up on the signal.
    closeTunnel = () => {
      stopListening();
      tunnel.close();
    };
    transport = tunnel.transport;
    isTunnelUp.set(true);
    // Comes last, because subscribers may read the transport at once and must find the new one.
    replacements.emit();
  }

  // Several requests can fail together on one dead tunnel; the flag lets the first start a dial
  // and the others join it.
  function redial(): void {
    if (isRedialing || signal.aborted) return;
    isRedialing = true;
    isTunnelUp.set(false);
    agent.holdRequestsUntil(
      dial().finally(() => {
        // Cleared before the held requests learn the outcome, so a request that fails with the
        // dial can start the next one.
        isRedialing = false;
      }),
    );
  }

  function redialOnFailure(request: Promise<Response>, init?: RequestInit): Promise<Response> {
    return request.catch((error: unknown) => {
      // A cancelled request says nothing about the tunnel's health, so it does not cost the others
      // their connection.
      if (!isAbortError(error) && !init?.signal?.aborted) redial();
      throw error;
    });
  }

  // A failure here rejects the whole opening; redialling begins with the requests made later.
  await dial();
  return {
    syncUpdates: {
      create: (dependencies) =>
        new ReconnectingTunnelPollingUpdateTransport({
          // A function and not a value, because each dial replaces the transport.
          getTransport: () => transport,
          subscribe: replacements.subscribe,
          dependencies,
          report: log.warn,
        }),
    },
    fetch: (input, init) => redialOnFailure(agent.authorizedFetch(input, init), init),
    fetchForIdentity: (authority, identity, path, init) =>
      redialOnFailure(agent.authorizedFetchForIdentity(authority, identity, path, init), init),
  };
}
