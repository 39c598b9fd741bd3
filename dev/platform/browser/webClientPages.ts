import { WEB_CLIENT_HEADERS } from "../../../tools/webClientHeaders.mjs";
import type { Service } from "../serve";
import { staticFiles } from "../staticFiles";

/** Serves a build of the browser client. Every page navigation gets its index.html, so routes survive a reload. */
export function webClientPages(folder: string): Service {
  const files = staticFiles(folder);
  return {
    async fetch(request) {
      const isNavigation = request.headers.get("sec-fetch-mode") === "navigate";
      const response = await files.fetch?.(
        isNavigation ? new Request(new URL("/", request.url)) : request,
      );
      for (const header of Object.entries(WEB_CLIENT_HEADERS)) response?.headers.set(...header);
      return response ?? null;
    },
  };
}
