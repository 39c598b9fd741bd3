import type { Service } from "../serve";
import source from "./sessionWorker.js?raw";

export function readSessionWorkerScript(): string {
  return source;
}

/** Serves the account session worker. It has to come from the origin of the page. */
export function sessionWorkerScript(): Service {
  return {
    fetch: (request) =>
      new URL(request.url).pathname === "/auth-v3-session-worker-v2.js"
        ? new Response(readSessionWorkerScript(), {
            headers: { "content-type": "text/javascript; charset=utf-8" },
          })
        : null,
  };
}
