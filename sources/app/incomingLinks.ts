/** Follows the links that other apps hand to the phone. */
import { parseAppLink } from "@zanvo/zoda/lib/appLinks";
import { createLog } from "@zanvo/zoda/lib/log";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { openMobileDrawerSheetFromLink } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { openPath } from "./navigation";

const log = createLog("app links");

/** The link for the next account that opens: the one that launched the app, or that came while none was open. */
let takeWaitingLink: () => Promise<string | null> = initialLink;

/** Call it when an account opens, and its result when that closes. */
export function followIncomingLinks(): () => void {
  quietly(async () => followLink(await takeWaitingLink()));
  const stopFollowing = onLink(followLink);
  return () => {
    stopFollowing();
    let waitingLink: string | null = null;
    const stopWaiting = onLink((link) => {
      waitingLink = link;
    });
    takeWaitingLink = async () => {
      stopWaiting();
      return waitingLink;
    };
  };
}

async function followLink(link: string | null): Promise<void> {
  if (link === null || openMobileDrawerSheetFromLink(link)) return;
  if (await openCanonicalAppDeepLink(link, openPath)) return;
  // The link itself stays out of the log, because it may hold a pairing code.
  const reason = parseAppLink(link) ? "links may not open its page" : "it is not for this app";
  log.warn(`Ignored a link: ${reason}.`);
}
