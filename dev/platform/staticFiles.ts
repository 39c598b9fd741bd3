/*
 * Answers GET requests with files read from one folder, choosing the content type by file
 * extension and falling back to plain bytes. Another method, a path that leads out of the folder
 * or a failed read yields null instead of a response.
 */
import { readFile } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";
import type { Service } from "./serve";

const MEDIA_TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
};

/** Serves the files of a folder, and its index.html for "/". */
export function staticFiles(folder: string): Service {
  return {
    async fetch(request) {
      const path = decodeURIComponent(new URL(request.url).pathname);
      const file = normalize(join(folder, path === "/" ? "index.html" : path));
      // With the separator appended, a sibling such as `/site-old` does not pass as part of
      // `/site`.
      if (request.method !== "GET" || !file.startsWith(normalize(folder) + sep)) return null;
      try {
        return new Response(await readFile(file), {
          headers: { "content-type": MEDIA_TYPES[extname(file)] ?? "application/octet-stream" },
        });
      } catch {
        return null;
      }
    },
  };
}
