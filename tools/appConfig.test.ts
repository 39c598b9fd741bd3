/** On the phone, only these build settings make the update engine verify a downloaded UI. */
import {
  BRIDGE_TOKEN_HEADER,
  MOBILE_UPDATES_LOOPBACK_ORIGIN,
  MOBILE_UPDATES_PATH_PREFIX,
  SIGNING_KEY_ID,
} from "@zanvo/zoda/platform/updates/updateProtocol";
import { afterEach, expect, test, vi } from "vitest";

// Puts the real environment back, so that a stubbed certificate does not reach the next test.
afterEach(() => vi.unstubAllEnvs());

async function updateSettings(certificate: string | undefined) {
  vi.stubEnv("ZANVO_MOBILE_UI_CERTIFICATE", certificate);
  // The certificate is read while the config module loads. The stub therefore has to be set before
  // the import, and the module cache has to be emptied, or the second test would get the settings
  // that the first one loaded.
  vi.resetModules();
  return (await import("../app.config")).default.updates;
}

test("a build without a certificate loads no updates", async () => {
  expect(await updateSettings(undefined)).toEqual({ enabled: false });
});

test("a build with a certificate requires its signature, and asks only the app's own bridge", async () => {
  expect(await updateSettings("publisher.pem")).toMatchObject({
    codeSigningCertificate: "publisher.pem",
    codeSigningMetadata: { keyid: SIGNING_KEY_ID },
    url: MOBILE_UPDATES_LOOPBACK_ORIGIN + MOBILE_UPDATES_PATH_PREFIX,
    checkAutomatically: "NEVER",
    requestHeaders: { [BRIDGE_TOKEN_HEADER]: "" },
  });
});
