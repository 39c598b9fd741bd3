import { isRecord, lookUp, ownValue, type UnknownRecord } from "@zanvo/zoda/lib/records";

/**
 * The desktop shell as tests see it: the commands that reached it, the answers it gives, and the
 * events it sends. An answer that is a function is called with the command's argument record.
 */
export interface TestShell {
  readonly commands: (readonly [name: string, argument: UnknownRecord])[];
  readonly answers: Record<string, unknown>;
  /** The names of the events that the client has sent. */
  readonly received: string[];
  /** Sends an event to the window of this label. Listeners for any target hear it too. */
  send(event: string, payload?: unknown, window?: string): void;
  listeners(): number;
}

interface Listener {
  readonly event: string;
  readonly window: unknown;
  readonly hear: (event: UnknownRecord) => void;
}

export function installTestShell(
  answers: Record<string, unknown> = {},
  windowLabel = "main",
): TestShell {
  const shell = { commands: [] as TestShell["commands"], answers, received: [] as string[] };
  const callbacks: Listener["hear"][] = [];
  const listeners = new Map<number, Listener>();

  const invoke = async (command: string, argument: UnknownRecord): Promise<unknown> => {
    const event = String(argument.event);
    switch (command) {
      case "plugin:event|listen": {
        const id = Number(argument.handler);
        const hear = callbacks[id];
        const window = isRecord(argument.target) ? ownValue(argument.target, "label") : undefined;
        if (hear) listeners.set(id, { event, window, hear });
        return id;
      }
      case "plugin:event|unlisten":
        return listeners.delete(Number(argument.eventId));
      case "plugin:event|emit":
        shell.received.push(event);
        return null;
    }
    shell.commands.push([command, argument]);
    const answer = lookUp(answers, command);
    return typeof answer === "function" ? answer(argument) : answer;
  };

  const internals = {
    invoke,
    transformCallback: (hear: Listener["hear"]) => callbacks.push(hear) - 1,
    metadata: { currentWindow: { label: windowLabel } },
  };
  Object.assign(globalThis, {
    window: {
      __TAURI_INTERNALS__: internals,
      __TAURI_EVENT_PLUGIN_INTERNALS__: { unregisterListener: () => undefined },
    },
  });

  return {
    ...shell,
    send(event, payload, window) {
      for (const [id, listener] of listeners) {
        const addressed = listener.window === undefined || listener.window === window;
        if (listener.event === event && addressed) listener.hear({ event, id, payload });
      }
    },
    listeners: () => listeners.size,
  };
}

export function removeTestShell(): void {
  Reflect.deleteProperty(globalThis, "window");
}
