/** The codes that a computer shows for pairing: without I, O, 0 and 1, which look like each other. */
const PAIRING_CODE = /^[A-HJ-NP-Z2-9]{10}$/i;
const PAIRING_CODE_LENGTH = 10;

export function isPairingCode(text: string): boolean {
  return PAIRING_CODE.test(text);
}

/** What stays in the field of what was typed or pasted. */
export function typedPairingCode(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z0-9]/g, "")
    .slice(0, PAIRING_CODE_LENGTH);
}
