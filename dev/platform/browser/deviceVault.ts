import type { Service } from "../serve";

const LOOPBACK_HOSTS = ["127.0.0.1", "localhost"];

/** Stores the document of the shared device vault. */
export interface DeviceVault extends Service {
  /** While false the route answers 404, and browsers use their own vaults. */
  offered: boolean;
  /** The JSON text that was written last. */
  document: string;
}

export function createDeviceVault({ offered }: { readonly offered: boolean }): DeviceVault {
  const vault: DeviceVault = {
    offered,
    document: "null",
    async fetch(request) {
      if (!vault.offered || new URL(request.url).pathname !== "/v3/device/browser-vault") {
        return null;
      }
      if (!comesFromThisComputer(request)) {
        return Response.json({ error: "forbidden" }, { status: 403 });
      }
      if (request.method === "PUT") {
        vault.document = await request.text();
        return new Response(null, { status: 204 });
      }
      return new Response(vault.document, { headers: { "content-type": "application/json" } });
    },
  };
  return vault;
}

/** The document holds keys in clear, and any web page can send requests to a loopback address. */
function comesFromThisComputer(request: Request): boolean {
  return [request.url, request.headers.get("Origin") ?? request.url].every(
    (address) => URL.canParse(address) && LOOPBACK_HOSTS.includes(new URL(address).hostname),
  );
}
