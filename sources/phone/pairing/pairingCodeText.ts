/** Pairing codes omit I, O, 0 and 1, which are easily confused. */
const PAIRING_CODE = /^[A-HJ-NP-Z2-9]{10}$/i;
const PAIRING_CODE_LENGTH = 10;

export function isPairingCode(text: string): boolean {
  return PAIRING_CODE.test(text);
}

/** Normalizes typed or pasted text for the code field. */
export function typedPairingCode(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .slice(0, PAIRING_CODE_LENGTH);
}
