/** What a person does on the running phone. Every step waits until the screen allows it. */
import { expect, vi } from "vitest";
import type { LocalPlatform } from "../../dev/platform/main";
import type { Phone } from "./phone";

/** Long enough for two of the tunnel's polls, which are ten seconds apart. */
export const eventually = <Result>(check: () => Result): Promise<Result> =>
  vi.waitFor(check, { timeout: 30_000 });

/** Takes a function because every restart gives another phone. */
export function phoneUser(phone: () => Phone) {
  const shows = (text: string) =>
    eventually(() => expect(phone().texts().join("\n")).toContain(text));
  const press = (label: string | RegExp) => eventually(() => phone().press(label));
  const fill = (label: string, text: string) => eventually(() => phone().fill(label, text));

  async function pairByCode(platform: LocalPlatform): Promise<void> {
    const offer = await platform.offerPairing();
    await press("Pair using code");
    await fill("Pairing code", offer.code);
    await press("Connect");
    await shows("Waiting for approval…");
    await shows(String(await offer.verificationCode()));
    await offer.approve();
  }

  return { shows, press, fill, pairByCode };
}
