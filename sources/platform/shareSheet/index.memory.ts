/** What the tests' device offers, and how the person answers the share sheet. */
export const memoryShareSheet = { canShare: true, canCopy: false, shares: true };

/** What left the app, oldest first. */
export const memoryHandedText: string[] = [];

export const canShareText = (): boolean => memoryShareSheet.canShare;
export const canCopyText = (): boolean => memoryShareSheet.canCopy;

export async function shareText(text: string): Promise<boolean> {
  if (memoryShareSheet.shares) memoryHandedText.push(text);
  return memoryShareSheet.shares;
}

export async function copyText(text: string): Promise<boolean> {
  memoryHandedText.push(text);
  return true;
}
