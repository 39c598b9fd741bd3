import { isRecord, lookUp, ownValue, type UnknownRecord } from "@zanvo/zoda/lib/records";

/**
 * A fake desktop shell that records commands, returns canned results and sends events. A result
 * that is a function is called with the command's arguments.
 */
export interface TestShell {
  readonly commands: (readonly [name: string, argument: UnknownRecord])[];
  readonly answers: Record<string, unknown>;
  /** The names of the events that the client has sent. */
  readonly received: string[];
  /** Sends an event to the window with this label. Listeners without a target receive it too. */
  send(event: string, payload?: unknown, window?: string): void;
  listeners(): number;
}

interface Listener {
  readonly event: string;
  readonly window: unknown;
  readonly callback: (event: UnknownRecord) => void;
}

export function installTestShell(
  answers: Record<string, unknown> = {},
  windowLabel = "main",
): TestShell {
  const shell = { commands: [] as TestShell["commands"], answers, received: [] as string[] };
  const callbacks: Listener["callback"][] = [];
  const listeners = new Map<number, Listener>();

  const invoke = async (command: string, argument: UnknownRecord): Promise<unknown> => {
    const event = String(argument.event);
    switch (command) {
      case "plugin:event|listen": {
        const id = Number(argument.handler);
        const callback = callbacks[id];
        const window = isRecord(argument.target) ? ownValue(argument.target, "label") : undefined;
        if (callback) listeners.set(id, { event, window, callback });
        return id;
      }
      case "plugin:event|unlisten":
        return listeners.delete(Number(argument.eventId));
      case "plugin:event|emit":
        shell.received.push(event);
        return null;
    }
    shell.commands.push([command, argument]);
    const result = lookUp(answers, command);
    return typeof result === "function" ? result(argument) : result;
  };

  const internals = {
    invoke,
    transformCallback: (callback: Listener["callback"]) => callbacks.push(callback) - 1,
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
        if (listener.event === event && addressed) listener.callback({ event, id, payload });
      }
    },
    listeners: () => listeners.size,
  };
}

export function removeTestShell(): void {
  Reflect.deleteProperty(globalThis, "window");
}
