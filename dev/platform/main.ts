import { type RunningServer, serve } from "./serve";

export interface LocalPlatform {
  readonly server: RunningServer;
}

export interface LocalPlatformOptions {
  readonly port: number;
  /** Where the client itself is served. */
  readonly clientAddress: string;
}

/** Everything outside the client that it needs to be tried: in memory, on the loopback address. */
export async function startLocalPlatform(options: LocalPlatformOptions): Promise<LocalPlatform> {
  const server = await serve(
    [
      {
        fetch: (request) =>
          new URL(request.url).pathname === "/"
            ? new Response(startPage(options.clientAddress), {
                headers: { "content-type": "text/html; charset=utf-8" },
              })
            : null,
      },
    ],
    options.port,
  );
  return { server };
}

function startPage(clientAddress: string): string {
  return `<!doctype html>
<title>Zanvo, local platform</title>
<style>body { margin: 24px; background: #17181c; color: #eee; font: 15px/1.5 sans-serif }
iframe { width: 390px; height: 844px; border: 1px solid #444; border-radius: 12px }</style>
<h1>The phone</h1>
<iframe src="${clientAddress}" allow="camera; clipboard-write"></iframe>`;
}
