/** Most browsers on a computer have no share sheet. */
export function canShareText(): boolean {
  return typeof globalThis.navigator?.share === "function";
}

/** Hands the text to another app of the person's choice. False when they chose none. */
export async function shareText(text: string): Promise<boolean> {
  try {
    await navigator.share({ text });
    return true;
  } catch {
    return false;
  }
}

/** False on the phone, whose share sheet copies as well. */
export function canCopyText(): boolean {
  return typeof globalThis.navigator?.clipboard?.writeText === "function";
}

/** False when the browser does not let the page write there. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
