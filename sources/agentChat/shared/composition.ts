/** Safari ends a composition before the Enter that confirms it, and marks that key only by this code. */
const COMPOSITION_KEY_CODE = 229;

/** Whether a key press belongs to an input method's composition. The phone reports neither field. */
export function isCompositionKey(press: {
  readonly isComposing?: boolean;
  readonly keyCode?: number;
}): boolean {
  return press.isComposing === true || press.keyCode === COMPOSITION_KEY_CODE;
}
