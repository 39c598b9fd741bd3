/** The fake device's capabilities, and whether the user completes a share. */
export const memoryShareSheet = { canShare: true, canCopy: false, shares: true };

/** The strings that were shared or copied, oldest first. */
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
