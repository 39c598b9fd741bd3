/** Opens the app from the live summary. */
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { openAppLink } from "./liveSurfaces";

export const ZANVO_LIVE_OPEN_LINK = "zanvocode://drawer";
export const ZANVO_LIVE_ASK_LINK = "zanvocode://drawer?ask=1";

export interface ZanvoLiveLinkOpener {
  native(link: string): Promise<unknown>;
  fallback(link: string): Promise<unknown>;
}

const DEFAULT_OPENER: ZanvoLiveLinkOpener = { native: openAppLink, fallback: openExternalLink };

/** Opens the work drawer instead once `guard` returns false. */
export async function openZanvoLiveLink(
  link: string,
  opener = DEFAULT_OPENER,
  guard: () => boolean = () => true,
): Promise<void> {
  const target = () => (guard() ? link : ZANVO_LIVE_OPEN_LINK);
  const opened = await opener.native(target()).catch(() => false);
  if (!opened) await opener.fallback(target());
}
