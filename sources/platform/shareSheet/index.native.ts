/*
 * Shares text through React Native's share sheet and reports copying as unavailable.
 */
import { Share } from "react-native";

export const canShareText = (): boolean => true;

export async function shareText(text: string): Promise<boolean> {
  try {
    const { action } = await Share.share({ message: text });
    // Closing the sheet on iOS resolves with another action instead of throwing, so the action
    // must be compared.
    return action === Share.sharedAction;
  } catch {
    return false;
  }
}

export const canCopyText = (): boolean => false;

export async function copyText(_text: string): Promise<boolean> {
  return false;
}
