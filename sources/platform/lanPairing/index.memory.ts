import type { LanPairingListener } from "./index.web";

export type { LanPairingListener };

let installed: LanPairingListener | null = null;

/** The device's listener as tests want it. */
export function setMemoryLanPairingListener(listener: LanPairingListener | null): void {
  installed = listener;
}

export function lanPairingListener(): LanPairingListener | null {
  return installed;
}
