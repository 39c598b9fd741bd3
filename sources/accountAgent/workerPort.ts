import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { startDedicatedWorker, startSharedWorker } from "@zanvo/zoda/platform/browser/workers";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";

const WORKER_SCRIPT = "/auth-v3-session-worker-v2.js?v=11";
const WORKER_NAME = "zanvo-auth-v3-session";

/** A window's line to a shared or a dedicated account session worker. */
export interface AccountWorkerPort {
  /** A dedicated worker serves this window alone and stops when the port closes. */
  readonly isDedicated: boolean;
  post(message: object): void;
  subscribe(listener: (data: unknown) => void): () => void;
  close(): void;
}

/** Each instance number has its own URL, and so names another shared worker. */
export function openAccountWorkerPort(workerInstance: number): AccountWorkerPort | MessagePort {
  const page = pageWindow();
  const url = new URL(WORKER_SCRIPT, page?.location.href);
  if (workerInstance > 0) url.searchParams.set("instance", String(workerInstance));
  const options = { name: WORKER_NAME };

  const shared = mayShareWorker(page?.navigator.userAgent ?? "")
    ? startSharedWorker(url.href, options)
    : null;
  if (shared) return shared.port;
  const worker = startDedicatedWorker(url.href, options);
  if (!worker) throw new Error("This browser cannot run the account session worker.");
  return {
    isDedicated: true,
    post: (message) => worker.postMessage(message),
    subscribe(listener) {
      worker.onmessage = ({ data }) => listener(data);
      return () => {
        worker.onmessage = null;
      };
    },
    close: () => worker.terminate(),
  };
}

/** A plain message port counts as one to a shared worker. */
export function toWorkerPort(port: AccountWorkerPort | MessagePort): AccountWorkerPort {
  if (!("postMessage" in port)) return port;
  return {
    isDedicated: false,
    post: (message) => port.postMessage(message),
    subscribe(listener) {
      const receive = ({ data }: MessageEvent): void => listener(data);
      port.addEventListener("message", receive);
      port.start();
      return () => port.removeEventListener("message", receive);
    },
    close: () => port.close(),
  };
}

function mayShareWorker(userAgent: string): boolean {
  return !userAgent.includes("Electron/") && (!hasDesktopShell() || userAgent.includes("Windows"));
}
