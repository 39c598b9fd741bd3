/*
 * Checks that passkeyProfileProtectionSupported is true only off the phone and with both
 * credential methods present, by stubbing the platform target and the browser globals for each
 * case.
 */
import { clientTarget } from "@zanvo/zoda/platform/target";
import { afterEach, expect, test, vi } from "vitest";
import { passkeyProfileProtectionSupported } from "./passkeys";

vi.mock("@zanvo/zoda/platform/target", () => ({ clientTarget: vi.fn() }));

afterEach(() => vi.unstubAllGlobals());

const service = { create: () => undefined, get: () => undefined };

test.each([
  ["browser", service, true],
  ["desktop", service, true],
  ["phone", service, false],
  ["browser", { get: service.get }, false],
  ["browser", undefined, false],
] as const)("passkey support in the %s with %j: %s", (target, credentials, can) => {
  vi.mocked(clientTarget).mockReturnValue(target);
  // PublicKeyCredential exists in each case, so only the target and the credentials can change the
  // result.
  vi.stubGlobal("PublicKeyCredential", class {});
  vi.stubGlobal("navigator", { credentials });
  expect(passkeyProfileProtectionSupported()).toBe(can);
});
