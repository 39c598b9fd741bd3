/*
 * Checks that `launch` turns down a stored script it cannot decode as text, and that the engine
 * then still reports an embedded launch.
 */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { expect, test } from "vitest";
import { createPageUpdateEngine } from "./pageUpdateEngine";

test("a stored UI that is not a script makes the page start its embedded UI", async () => {
  const manifest = { id: "update", runtimeVersion: "1.0.0", launchAsset: { url: "script" } };
  const engine = createPageUpdateEngine({
    runtimeVersion: manifest.runtimeVersion,
    publisherKey: new Uint8Array(1),
    store: {
      // The byte 0xff never occurs in UTF-8, so decoding the script fails, while the manifest
      // itself is readable and matches the runtime version.
      read: async (address) =>
        address === "script" ? new Uint8Array([0xff]) : encodeUtf8(JSON.stringify(manifest)),
      write: async () => undefined,
      clear: async () => undefined,
    },
    restart: () => undefined,
  });
  expect(await engine.launch()).toBeNull();
  expect(engine.isEmbeddedLaunch).toBe(true);
});
