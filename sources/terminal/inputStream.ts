/** The socket that carries typed input to a terminal without one request per keystroke. */
import { withTimeLimit } from "@zanvo/zoda/lib/abort";
import { asRecord, firstString, parseJson } from "@zanvo/zoda/lib/records";
import { pathSegment, withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

/**
 * Limits only the wait for the socket to open; an open stream may stay idle for longer.
 */
const OPEN_TIMEOUT_MS = 3000;
const SOCKET_OPEN = 1;

export interface TerminalInputStream {
  /** Throws the reason once the stream has stopped. */
  write(data: string): void;
  close(): void;
}

/**
 * Each handler is a single slot, so assigning a new one replaces the old. The handlers for opening
 * give way to those of the running stream in this manner.
 */
export type TerminalSocket = Pick<
  WebSocket,
  "readyState" | "send" | "close" | "onopen" | "onmessage" | "onerror" | "onclose"
>;

/** `onError` is called at most once, and never after `close`. */
export async function connectTerminalInputStream(
  serverUrl: string,
  machineId: string,
  ticket: string,
  onError: (reason: string) => void,
  createSocket: (url: string, protocols: string[]) => TerminalSocket = (url, protocols) =>
    new WebSocket(url, protocols),
): Promise<TerminalInputStream> {
  const server = withoutTrailingSlashes(serverUrl)
    .replace(/^https:/i, "wss:")
    .replace(/^http:/i, "ws:");
  // A browser socket cannot set headers, and a ticket in the URL would end up in logs.
  const socket = createSocket(`${server}/v1/machines/${pathSegment(machineId)}/pty-input`, [
    "zanvo-pty-input",
    `zanvo-pty-ticket.${ticket}`,
  ]);
  try {
    // The await is needed: without it a rejection would skip the catch below and leave the socket
    // open.
    return await withTimeLimit(
      streamOnceOpen(socket, onError),
      OPEN_TIMEOUT_MS,
      () => new Error("Terminal input stream timed out."),
    );
  } catch (error) {
    // An open event that comes after the failure must not start a stream that nobody holds.
    socket.onopen = null;
    socket.close();
    throw error;
  }
}

function streamOnceOpen(
  socket: TerminalSocket,
  onError: (reason: string) => void,
): Promise<TerminalInputStream> {
  return new Promise((resolve, reject) => {
    // The stream takes over the handlers within the open event itself, so later messages and
    // failures already find them in place.
    socket.onopen = () => resolve(streamOver(socket, onError));
    socket.onerror = () => reject(new Error("Terminal input stream connection failed."));
    socket.onclose = () => reject(new Error("Terminal input stream closed."));
  });
}

function streamOver(
  socket: TerminalSocket,
  onError: (reason: string) => void,
): TerminalInputStream {
  // Null while the stream runs. Once set it is never cleared, so a stopped stream cannot resume.
  let stopReason: string | null = null;
  let closedByClient = false;

  // A later reason replaces the stored one that write throws, but onError hears only the first,
  // and none after the client has closed.
  function stop(reason: string): void {
    const isFirst = stopReason === null;
    stopReason = reason;
    if (isFirst && !closedByClient) onError(reason);
  }

  socket.onmessage = ({ data }) => {
    const message = parseJson(String(data)) ?? null;
    // A message without an error, such as {"ok":true}, yields no reason and leaves the stream
    // running.
    const reason =
      message === null
        ? "Terminal input stream returned an invalid response."
        : firstString(asRecord(message).error);
    if (reason) stop(reason);
  };
  socket.onerror = () => stop("Terminal input stream failed.");
  // Passes on an earlier reason, so that the close following an error does not hide its cause.
  socket.onclose = () => stop(stopReason ?? "Terminal input stream closed.");

  return {
    write(data) {
      // The state is checked as well, because a closing socket has not yet fired onclose and
      // WebSocket.send would drop the data silently.
      if (stopReason !== null || socket.readyState !== SOCKET_OPEN)
        throw new Error(stopReason ?? "Terminal input stream is closed.");
      socket.send(data);
    },
    close() {
      // Set before closing, because a socket may call onclose at once, as FakeSocket does, and
      // that would be reported as a failure.
      closedByClient = true;
      socket.close();
    },
  };
}
