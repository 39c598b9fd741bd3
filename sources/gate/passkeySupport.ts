import { clientTarget } from "@zanvo/zoda/platform/target";

/** Whether a passkey can protect a new profile here. The phone's vault makes none of that kind. */
export function passkeyProfileProtectionSupported(): boolean {
  if (clientTarget() === "phone" || typeof PublicKeyCredential !== "function") return false;
  const service = globalThis.navigator?.credentials;
  return typeof service?.create === "function" && typeof service.get === "function";
}
