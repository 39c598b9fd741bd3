import { createServer } from "vite";
import { pageConfig } from "./vitePage.mjs";

/**
 * Serves the page of all controls.
 * @param {number} port 0 picks a free one
 * @param {{ watch?: boolean }} options with `watch`, an open page hot-reloads when its files change
 */
export async function serveControlsPage(port, { watch = true } = {}) {
  const server = await createServer({
    ...pageConfig("dev/controls"),
    server: {
      host: "127.0.0.1",
      port,
      strictPort: port !== 0,
      hmr: watch,
      watch: watch ? undefined : null,
    },
  });
  await server.listen();
  return server;
}
