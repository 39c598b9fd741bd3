import { openExternalLink } from "@zanvo/zoda/platform/links";

/** Append the package id to either link. */
const STORE_APP_LINK = "market://details?id=";
const STORE_PAGE_LINK = "https://play.google.com/store/apps/details?id=";

/** Opens the package's listing in the store app, or on the web if that app is missing. */
export async function openStoreListing(packageId: string): Promise<void> {
  const id = encodeURIComponent(packageId);
  try {
    await openExternalLink(STORE_APP_LINK + id);
  } catch {
    await openExternalLink(STORE_PAGE_LINK + id);
  }
}
