/** Hands an account's content key to its machine, as the client does when it opens the account. */
import { encryptBox } from "@zanvo/sync";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";

const claimSchema = v.object({
  pairing: v.object({
    pairingId: v.string(),
    verificationZoda: v.string(),
    keyExchangePublicKey: v.string(),
  }),
});

export async function enrolMachine(
  authorizedFetch: FetchFunction,
  contentKey: Uint8Array,
): Promise<void> {
  const claim = await authorizedFetch("/v3/local/machine-pairing/claim", { method: "POST" });
  const { pairing } = v.parse(claimSchema, await claim.json());
  await cryptoReady();
  const sealed = encryptBox(contentKey, Buffer.from(pairing.keyExchangePublicKey, "base64"));
  const approval = await authorizedFetch(`/v3/machine-pairings/${pairing.pairingId}/approve`, {
    method: "POST",
    body: JSON.stringify({
      verificationZoda: pairing.verificationZoda,
      encryptedContentKey: Buffer.from(sealed).toString("base64"),
    }),
  });
  const outcome = await approval.text();
  if (!approval.ok) throw new Error(`The machine was not enrolled: ${outcome}`);
}
