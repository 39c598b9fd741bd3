import { createServer } from "vite";
import { pageConfig } from "./vitePage.mjs";

/**
 * Serves the page of all controls.
 * @param {number} port 0 takes any that is free
 * @param {{ watch?: boolean }} options with `watch`, an open page follows every change of its files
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
