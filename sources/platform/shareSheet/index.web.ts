/** Most browsers on a computer have no share sheet. */
export function canShareText(): boolean {
  return typeof globalThis.navigator?.share === "function";
}

/** Shares the text with an app that the user picks. Returns false if they cancel. */
export async function shareText(text: string): Promise<boolean> {
  try {
    await navigator.share({ text });
    return true;
  } catch {
    return false;
  }
}

/** False on the phone, whose share sheet offers copying. */
export function canCopyText(): boolean {
  return typeof globalThis.navigator?.clipboard?.writeText === "function";
}

/** Returns false when the browser denies clipboard access. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}
