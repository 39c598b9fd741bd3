/*
 * Checks that disposing a content key also stops whatever depends on it: encryptions already
 * handed out, derivations still running and later pairing bundles. Each test opens a fresh key,
 * takes one of these paths and disposes the key at the moment that matters.
 */
import { Encryption } from "@zanvo/sync";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { exchangeKeyPair } from "@zanvo/zoda/platform/crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { bootstrapAccountHost } from "./accountHost";
import { openAccountContentKey } from "./contentKeySealing";

const openKey = () => openAccountContentKey(encodeBase64(new Uint8Array(32).fill(7)));

test("a lock also closes the encryption that the host derived from the content key", async () => {
  const create = vi.spyOn(Encryption, "create");
  onTestFinished(() => create.mockRestore());
  const contentKey = openKey();
  const { host, dispose } = bootstrapAccountHost(contentKey, {
    serverUrl: "https://zanvo.example",
    fetchImpl: async () => Response.json({ machines: [] }),
  });
  onTestFinished(dispose);
  await host.machines.refreshMachines();
  // The refresh makes the host derive its encryption. The spy records the promise that `create`
  // returned, hence the await.
  const encryption: Encryption = await create.mock.results[0]?.value;
  // Wrapped while the key is open, so the later rejection can only come from the lock.
  const wrapped = encodeBase64(await encryption.encryptEncryptionKey(new Uint8Array(32)));

  contentKey.dispose();
  await expect(encryption.decryptEncryptionKey(wrapped)).rejects.toThrow("The account is locked.");
});

test("a lock during the derivation yields no encryption, which would derive from zeros", async () => {
  const contentKey = openKey();
  // Not awaited: the call has passed its lock check and is suspended in the derivation when
  // `dispose` runs.
  const creation = contentKey.createEncryption();
  contentKey.dispose();
  await expect(creation).rejects.toThrow("The account is locked.");
});

test("after a lock no pairing bundle is sealed, since it would carry zeros for the key", () => {
  const contentKey = openKey();
  const metadata = { signingPublicKey: "a", keyExchangePublicKey: "b" };
  const machines = new Map([["desk", { id: "desk", active: true, metadata }]]);
  const seal = () =>
    contentKey.sealPairingBundle(encodeBase64(exchangeKeyPair().publicKey), machines);
  // Shows that the arguments are valid before the lock.
  expect(seal()).not.toBe("");
  contentKey.dispose();
  expect(seal).toThrow("The account is locked.");
});
