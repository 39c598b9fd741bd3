import { isExploreDemoDeepLink } from "@zanvo/zoda/exploreDemo/exploreDemoDeepLink";
import { parseAppLink } from "@zanvo/zoda/lib/appLinks";
import { initialLink, launchLink, onLink } from "@zanvo/zoda/platform/links";

export interface StartupLinkHandlers {
  readonly onRunHere: () => void;
  /** Only a link that starts the app opens the demo. */
  readonly onExploreDemo: () => void;
}

export function isRunHereLink(url: unknown): boolean {
  return typeof url === "string" && parseAppLink(url)?.pathname === "/run-here";
}

/** Listens for the launch link and later links. Returns an unsubscribe function. */
export function followStartupLinks({ onRunHere, onExploreDemo }: StartupLinkHandlers): () => void {
  let isOver = false;

  function startWith(link: string | null): void {
    if (isOver) return;
    if (!isExploreDemoDeepLink(link) && !isRunHereLink(link)) return;
    isOver = true;
    if (isRunHereLink(link)) onRunHere();
    else onExploreDemo();
  }

  const stopListening = onLink((link) => {
    // Ignore the older launch link if it resolves after this one.
    isOver = true;
    if (isRunHereLink(link)) onRunHere();
  });
  startWith(readLaunchLink());
  initialLink().then(startWith, () => undefined);
  return () => {
    isOver = true;
    stopListening();
  };
}

function readLaunchLink(): string | null {
  try {
    return launchLink();
  } catch {
    // The link is not available synchronously; `initialLink` will deliver it.
    return null;
  }
}
