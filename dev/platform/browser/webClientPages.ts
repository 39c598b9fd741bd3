import type { Service } from "../serve";
import { staticFiles } from "../staticFiles";

/** Serves a build of the browser client. Every page navigation gets its index.html, so routes survive a reload. */
export function webClientPages(folder: string): Service {
  const files = staticFiles(folder);
  return {
    async fetch(request) {
      const isNavigation = request.headers.get("sec-fetch-mode") === "navigate";
      return (
        (await files.fetch?.(isNavigation ? new Request(new URL("/", request.url)) : request)) ??
        null
      );
    },
  };
}
