import type { LanPairingListener } from "./index.web";

export type { LanPairingListener };

let installed: LanPairingListener | null = null;

/** Lets tests install or remove the device's listener. */
export function setMemoryLanPairingListener(listener: LanPairingListener | null): void {
  installed = listener;
}

export function lanPairingListener(): LanPairingListener | null {
  return installed;
}
