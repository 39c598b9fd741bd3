/** What every PIN that protects a profile must have, on the phone and in the browser. */
const LEAST_DIGITS = 4;

export function isLongEnoughPin(pin: string): boolean {
  return pin.length >= LEAST_DIGITS;
}

export function isPin(text: string): boolean {
  return isLongEnoughPin(text) && /^\d+$/.test(text);
}

export function validatePin(pin: string | undefined): asserts pin is string {
  if (!pin || !isPin(pin)) {
    throw new Error("PIN must contain at least four numeric digits.");
  }
}
