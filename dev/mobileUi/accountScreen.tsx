/** The account of an unlocked profile: connecting, failed, or the signed-in client. */
import { AccountMenuAction } from "@zanvo/zoda/accountScreens/accountMenu";
import { StatusScreen } from "@zanvo/zoda/accountScreens/statusScreen";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { WorkingSurface } from "@zanvo/zoda/accountScreens/workingSurface";
import { SignedInApp } from "@zanvo/zoda/app/signedInApp";
import type { UnlockedAccountProfile } from "@zanvo/zoda/authV3/vault/unlockedProfile";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { StandardModal } from "@zanvo/zoda/ui/overlays/standardModal";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { openPairedAccount, type PairedAccount } from "./pairedAccount";

/**
 * The caller keeps the profile unlocked and passes a stable onClose. Both are dependencies of the
 * effect that opens the connection.
 */
export interface AccountScreenProps {
  readonly profile: UnlockedAccountProfile;
  /** Must keep its identity: another function reconnects. */
  readonly onClose: () => void;
}

/**
 * Switches between the failure screen and a mounted connection. Setting a failure unmounts
 * ConnectedAccount, whose cleanup aborts the attempt and releases what it had opened; "Try again"
 * sets null, which mounts a fresh one and connects anew.
 */
export function AccountScreen(props: AccountScreenProps): ReactElement {
  const [failure, setFailure] = useState<string | null>(null);
  // While connecting, this gets null because Connecting registers its own step back.
  useStepBack(failure === null ? null : props.onClose);
  if (failure === null) return <ConnectedAccount {...props} onFailure={setFailure} />;
  return (
    <View style={styles.failure}>
      <StatusScreen
        icon="desktop"
        title="Could not open this account"
        detail="Check that Zanvo is running on your computer, then try again."
        details={failure}
        primary={{ label: "Try again", onPress: () => setFailure(null) }}
        secondary={{ label: "Back to accounts", onPress: props.onClose }}
      />
    </View>
  );
}

/** The connection lasts as long as this component is mounted. */
function ConnectedAccount({
  profile,
  onClose,
  onFailure,
}: AccountScreenProps & { readonly onFailure: (message: string) => void }): ReactElement {
  // Stays null when the app is restarting into another mobile UI, so the connecting screen remains
  // until the restart.
  const [account, setAccount] = useState<PairedAccount | null>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);

  // Runs again when the identity of a dependency changes, which closes the connection and opens
  // another. React keeps setFailure stable, so profile and onClose decide.
  useEffect(() => {
    const lifetime = new AbortController();
    const { signal } = lifetime;
    const onOpenMenu = (): void => setMenuOpen(true);
    openPairedAccount({ profile, signal, onOpenMenu, onLock: onClose }).then(
      setAccount,
      (error: unknown) => {
        // Unmounting aborts the signal, which can make the pending opening reject. That is a close
        // and not a failure, so the parent must not show it.
        if (!signal.aborted) onFailure(messageOf(error));
      },
    );
    // The abort runs the release stack of openPairedAccount, whether the opening has finished or
    // is still under way.
    return () => lifetime.abort();
  }, [profile, onClose, onFailure]);

  if (!account) return <Connecting onCancel={onClose} />;
  return (
    <>
      <SignedInApp host={account.host} authorizedFetch={account.authorizedFetch} />
      <StandardModal
        visible={isMenuOpen}
        size="sm"
        title={profile.header.accountName}
        onClose={() => setMenuOpen(false)}
      >
        <AccountMenuAction label="Close this account" icon="lock" onPress={onClose} />
      </StandardModal>
    </>
  );
}

/** With the computer off, the handshake takes about a minute to give up. */
function Connecting({ onCancel }: { readonly onCancel: () => void }): ReactElement {
  useStepBack(onCancel);
  return (
    <>
      <WorkingSurface label="Connecting to your computer…" />
      <View style={styles.cancel}>
        <Button label="Back to accounts" variant="ghost" onPress={onCancel} />
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  failure: { flex: 1, justifyContent: "center", padding: SPACING.xl },
  cancel: { position: "absolute", bottom: SPACING.xl, alignSelf: "center" },
});
