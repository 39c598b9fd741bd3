import type { TargetCompanion } from "./index.web";

export type { TargetCompanion };

let installed: TargetCompanion | null = null;

/** Lets tests install or remove the device's companion. */
export function setMemoryTargetCompanion(companion: TargetCompanion | null): void {
  installed = companion;
}

export function targetCompanion(): TargetCompanion | null {
  return installed;
}
