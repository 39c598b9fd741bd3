import * as Linking from "expo-linking";

export function initialLink(): Promise<string | null> {
  return Linking.getInitialURL();
}

/** The link that launched the app, if it is available synchronously. */
export function launchLink(): string | null {
  return Linking.getLinkingURL();
}

export function onLink(listener: (link: string) => void): () => void {
  const subscription = Linking.addEventListener("url", ({ url }) => listener(url));
  return () => subscription.remove();
}

export async function openExternalLink(link: string): Promise<void> {
  await Linking.openURL(link);
}

/** Opens this app's page in the device's settings. */
export async function openAppSettings(): Promise<void> {
  await Linking.openSettings();
}
