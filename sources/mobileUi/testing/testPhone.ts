import { decodeBase64Url } from "@zanvo/zoda/lib/bytes";
import {
  memoryMobileUpdatesBridge,
  setMemoryMobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { createPageUpdateEngine } from "@zanvo/zoda/platform/updates/pageUpdateEngine";
import {
  setMemoryUpdateEngine,
  type UpdateEngine,
} from "@zanvo/zoda/platform/updates/updateEngine.memory";

export interface TestPhone {
  /** The current engine; a test may replace its methods. */
  readonly engine: UpdateEngine;
  /** How many restarts were requested. */
  readonly reloads: number;
  /** Restarts the app with its cached update and returns that update's script. */
  start(): Promise<string | null>;
}

/** A fresh installation whose update engine keeps its updates in memory. */
export async function installTestPhone(publisherKey: string): Promise<TestPhone> {
  const kept = new Map<string, Uint8Array<ArrayBuffer>>();
  const phone = {
    engine: {} as UpdateEngine,
    reloads: 0,
    async start() {
      const engine = createPageUpdateEngine({
        runtimeVersion: "1.0.0",
        publisherKey: decodeBase64Url(publisherKey),
        store: {
          read: async (address) => kept.get(address) ?? null,
          write: async (address, bytes) => void kept.set(address, bytes),
          clear: async () => kept.clear(),
        },
        restart() {
          phone.reloads += 1;
        },
      });
      phone.engine = engine;
      setMemoryUpdateEngine(engine);
      return engine.launch();
    },
  };
  setMemoryMobileUpdatesBridge(memoryMobileUpdatesBridge);
  await phone.start();
  return phone;
}
