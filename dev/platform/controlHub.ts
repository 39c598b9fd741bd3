import type { IncomingMessage } from "node:http";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import type { WebSocket } from "ws";
import type { Service } from "./serve";

const HUB_PATH = "/hubs/control";
const TOKEN_LIFETIME_MS = 60_000;
const PING_INTERVAL_MS = 5000;

/** Ends every message of the JSON hub protocol. */
const RECORD_END = "\u001e";
const INVOCATION = 1;
const PING = 6;
const CLOSE = 7;

export interface ControlEvent {
  readonly type: string;
  readonly payload?: unknown;
  readonly eventId?: string;
}

export interface HubToken {
  readonly accessToken: string;
  readonly expiresAt: number;
}

export interface ControlHub extends Service {
  issueToken(accountId: string): HubToken;
  /** Sends an event to every connected client of the account. */
  send(accountId: string, event: ControlEvent): void;
  /** Drops all connections, as a network failure would. */
  drop(): void;
  /** Closes all connections and tells the clients not to reconnect. */
  dismiss(): void;
  connectionCount(): number;
}

/** The realtime endpoint of the code server: SignalR's JSON protocol over a WebSocket. */
export function createControlHub(): ControlHub {
  const tokens = new Map<string, { readonly accountId: string; readonly expiresAt: number }>();
  const connections = new Map<WebSocket, string>();

  function accept(socket: WebSocket, accountId: string): void {
    const ping = setInterval(() => write(socket, { type: PING }), PING_INTERVAL_MS);
    socket.on("close", () => {
      clearInterval(ping);
      connections.delete(socket);
    });
    socket.once("message", (data) => {
      const handshake = parseJson(String(data).split(RECORD_END)[0] ?? "");
      if (!isRecord(handshake) || handshake.protocol !== "json") {
        write(socket, { error: "Only the JSON protocol is spoken here." });
        socket.close();
        return;
      }
      write(socket, {});
      connections.set(socket, accountId);
    });
  }

  return {
    connect(socket, request, url) {
      if (url.pathname !== HUB_PATH) return false;
      const grant = tokens.get(presentedToken(request, url));
      if (grant && grant.expiresAt > Date.now()) accept(socket, grant.accountId);
      else socket.close(1008, "unauthorized");
      return true;
    },
    issueToken(accountId) {
      const accessToken = crypto.randomUUID();
      const expiresAt = Date.now() + TOKEN_LIFETIME_MS;
      tokens.set(accessToken, { accountId, expiresAt });
      return { accessToken, expiresAt };
    },
    send(accountId, event) {
      for (const [socket, owner] of connections) {
        if (owner !== accountId) continue;
        write(socket, { type: INVOCATION, target: "controlEvent", arguments: [event] });
      }
    },
    drop() {
      for (const socket of connections.keys()) socket.terminate();
    },
    dismiss() {
      for (const socket of connections.keys()) write(socket, { type: CLOSE });
    },
    connectionCount: () => connections.size,
  };
}

/** Browsers cannot set WebSocket headers, so they pass the token in the URL. */
function presentedToken(request: IncomingMessage, url: URL): string {
  const fromHeader = /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1];
  return fromHeader ?? url.searchParams.get("access_token") ?? "";
}

function write(socket: WebSocket, message: object): void {
  socket.send(JSON.stringify(message) + RECORD_END);
}
