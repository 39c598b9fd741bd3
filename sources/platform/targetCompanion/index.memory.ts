import type { TargetCompanion } from "./index.web";

export type { TargetCompanion };

let installed: TargetCompanion | null = null;

/** The device's companion as tests want it. */
export function setMemoryTargetCompanion(companion: TargetCompanion | null): void {
  installed = companion;
}

export function targetCompanion(): TargetCompanion | null {
  return installed;
}
