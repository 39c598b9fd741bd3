import {
  type CompanionInstallGuidance,
  companionInstallGuidance,
} from "@zanvo/zoda/authV3/nativeTargetStartup";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { targetCompanion } from "@zanvo/zoda/platform/targetCompanion";
import { useState } from "react";
import { openStoreListing } from "./companionStore";

/**
 * State of the connect screen's Run here action, which opens the companion app or helps install it.
 */
export interface RunHereInstall {
  readonly isShown: boolean;
  /** Where to get the companion app that matches this build. */
  readonly source: CompanionInstallGuidance["kind"];
  readonly message: string | null;
  readonly open: () => Promise<void>;
  readonly openStore: () => Promise<void>;
  readonly hide: () => void;
  readonly clearMessage: () => void;
}

const DEVELOPMENT_BUILD_MESSAGE =
  "This development build needs its matching Zanvo Android Service development build. It is not published on Google Play.";

const STILL_MISSING_MESSAGES = {
  development: DEVELOPMENT_BUILD_MESSAGE,
  play: "Install Zanvo Android Service from Google Play, then return here to continue.",
  manual:
    "Install the Zanvo Android Service build that matches this app, then return here to continue.",
} as const;

/** `openCompanion` opens the companion app once it is known to be installed. */
export function useRunHereInstall(openCompanion: () => Promise<unknown>): RunHereInstall {
  const [isShown, setShown] = useState(false);
  const [source, setSource] = useState<RunHereInstall["source"]>("manual");
  const [message, setMessage] = useState<string | null>(null);
  const clearMessage = (): void => setMessage(null);

  return {
    isShown,
    source,
    message,
    clearMessage,
    async open() {
      clearMessage();
      try {
        if ((await targetCompanion()?.isInstalled()) === true) {
          setShown(false);
          await openCompanion();
          return;
        }
        const { kind } = await readInstallGuidance();
        setSource(kind);
        // Show an error only on a retry; the first time, the page itself explains what to do.
        if (isShown) setMessage(STILL_MISSING_MESSAGES[kind]);
        setShown(true);
      } catch (error) {
        setMessage(
          error instanceof Error ? error.message : "Could not open the Zanvo Android target.",
        );
      }
    },
    async openStore() {
      clearMessage();
      try {
        const guidance = await readInstallGuidance();
        setSource(guidance.kind);
        if (guidance.kind === "play") await openStoreListing(guidance.packageId);
        else if (guidance.kind === "development") setMessage(DEVELOPMENT_BUILD_MESSAGE);
        else setMessage("Install the Zanvo Android Service build that matches this app.");
      } catch (error) {
        setMessage(messageOf(error));
      }
    },
    hide() {
      setShown(false);
      clearMessage();
    },
  };
}

async function readInstallGuidance(): Promise<CompanionInstallGuidance> {
  return companionInstallGuidance(await targetCompanion()?.getTargetPackage?.());
}
