/** Pairing codes omit I, O, 0 and 1, which are easily confused. */
const PAIRING_CODE = /^[A-HJ-NP-Z2-9]{10}$/i;

export function isPairingCode(text: string): boolean {
  return PAIRING_CODE.test(text);
}
