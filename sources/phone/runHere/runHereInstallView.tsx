/*
 * Renders the page that tells the user how to get the companion app, working entirely from the
 * `RunHereInstall` object it is given. It keeps no state of its own: `source` picks the wording
 * and the buttons, presses go to `openStore`, `open` and `hide`, and their effects come back
 * through the same prop.
 */
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { LinkButton, PrimaryButton, SetupNotice } from "../accounts/setupPieces";
import { StatusCard } from "../accounts/statusCard";
import { ConnectCard } from "../pairing/connectCard";
import type { RunHereInstall } from "./runHereInstall";

/**
 * Needs an entry for every guidance kind, because the status card looks up its text with `source`.
 */
const INSTALL_LINES = {
  play: "Install it from Google Play. Then return here to continue.",
  development: "Install the matching development service build, then return here to continue.",
  manual: "Install the matching service build, then return here to continue.",
} as const;

/** Explains how to install the companion app that Run here needs. */
export function RunHereInstallView({
  install,
}: {
  readonly install: RunHereInstall;
}): ReactElement {
  const { source, message } = install;
  const isInStore = source === "play";
  const companion = isInStore
    ? "Zanvo Android Service"
    : "the matching build of Zanvo Android Service";
  // Continue calls `install.open`, which checks for the companion again. The page is already shown
  // by then, so a check that still finds none sets `message`, and the notice appears below the
  // buttons. Continue is the solid button unless the store button is there to take that role.
  return (
    <ConnectCard
      testID="mobile-run-here-install"
      title="Run tools on this phone"
      copy={`Zanvo Zoda needs ${companion} to run Node.js, npm, Git and agent tools in a private workspace on this phone.`}
    >
      <StatusCard icon="terminal" heading="Zanvo Android Service" text={INSTALL_LINES[source]} />
      <View style={styles.buttons}>
        {isInStore && (
          <PrimaryButton
            label="Open Google Play"
            trailingIcon="arrow-right"
            onPress={install.openStore}
            testID="mobile-run-here-install-store"
          />
        )}
        <Button
          variant={isInStore ? "ghost" : "solid"}
          label="Continue after installing"
          onPress={install.open}
          testID="mobile-run-here-install-continue"
          style={styles.wide}
        />
      </View>
      {message ? <SetupNotice tone="error" message={message} /> : null}
      <LinkButton label="Back to connection options" onPress={install.hide} />
    </ConnectCard>
  );
}

const styles = StyleSheet.create({
  wide: { alignSelf: "stretch" },
  buttons: { alignSelf: "stretch", gap: SPACING.sm },
});
