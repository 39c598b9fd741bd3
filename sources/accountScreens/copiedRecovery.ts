/** What "Copy key" copies: recovery needs the account's name too, which nobody remembers. */
export function recoveryCopy(accountName: string, recoveryKey: string): string {
  return `${accountName}\n${recoveryKey}`;
}

/** A single-line field drops the line break, so the name is what stands before the key. */
const COPY = /^(.*?)((?:[0-9a-f]{8}-){7}[0-9a-f]{8})$/is;
/** Ends the words before the key in a note of the person's own, such as "Recovery key:". */
const LABEL = /(?:\bkey\W*|:)$/i;

export interface RecoveryCopy {
  /** Null if the text holds only the key. */
  readonly accountName: string | null;
  readonly recoveryKey: string;
}

/** Reads a text that was pasted as a whole, into whichever field. Null unless it ends with a recovery key. */
export function readRecoveryCopy(text: string): RecoveryCopy | null {
  const [, before = "", recoveryKey] = COPY.exec(text.trim()) ?? [];
  if (!recoveryKey) return null;
  const accountName = before.trim();
  return { accountName: accountName && !LABEL.test(accountName) ? accountName : null, recoveryKey };
}
