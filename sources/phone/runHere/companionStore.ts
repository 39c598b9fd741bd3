import { openExternalLink } from "@zanvo/zoda/platform/links";

/** Both are followed by the package's id. */
const STORE_APP_LINK = "market://details?id=";
const STORE_PAGE_LINK = "https://play.google.com/store/apps/details?id=";

/** Shows the package in the store's app, or on its page where that app is missing. */
export async function openStoreListing(packageId: string): Promise<void> {
  const id = encodeURIComponent(packageId);
  try {
    await openExternalLink(STORE_APP_LINK + id);
  } catch {
    await openExternalLink(STORE_PAGE_LINK + id);
  }
}
