/** What "Copy key" copies: recovery needs the account's name too, which nobody remembers. */
export function recoveryCopy(accountName: string, recoveryKey: string): string {
  return `${accountName}\n${recoveryKey}`;
}

/** A single-line field drops the line break, so the name is what stands before the key. */
const COPY = /^(.*\S)\s*((?:[0-9a-f]{8}-){7}[0-9a-f]{8})$/is;

/** The name and key of a copy that was pasted as a whole; null for any other text. */
export function readRecoveryCopy(
  text: string,
): { readonly accountName: string; readonly recoveryKey: string } | null {
  const [, accountName, recoveryKey] = COPY.exec(text.trim()) ?? [];
  return accountName && recoveryKey ? { accountName, recoveryKey } : null;
}
