/** The page on which the gate shows every view that waits for the person. */
import { displayUnlockError } from "@zanvo/zoda/accountAgent/localRuntimeFailure";
import { AccountChooserList } from "@zanvo/zoda/accountScreens/accountChooserList";
import {
  type ApplicationLabel,
  AuthPageHeader,
  AuthV3SetupSurface,
  type AuthV3SetupSurfaceProps,
  SetupError,
} from "@zanvo/zoda/accountScreens/setupSurface";
import { UnlockFailureTrace } from "@zanvo/zoda/accountScreens/unlockFailureTrace";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import { ServerKeyReplacedNotice } from "@zanvo/zoda/authV3/serverKeyReplacedNotice";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { GateController } from "../gateController";
import type { GateSession } from "../gateSession";
import type { GateState } from "../gateStore";
import type { AuthGateView } from "../gateTypes";
import { FailureView } from "./failureView";
import { previousStep } from "./previousStep";
import { ConnectView, CreateView, EntryView, RecoverView, RecoveryKeyView } from "./setupViews";
import { UnlockPanel } from "./unlockPanel";
import type { GateViewProps } from "./viewProps";

/**
 * Views that are missing here, such as "creating" or "chooser", give undefined, so no variant is
 * chosen for them.
 */
const COLUMNS: Partial<Record<AuthGateView, AuthV3SetupSurfaceProps["variant"]>> = {
  "no-profiles": "entry",
  "add-account": "entry",
  recovering: "wide",
  "recovery-confirmation": "wide",
  locked: "narrow",
};

export interface GateFormProps {
  readonly gate: GateController;
  /** Null when the vault could not be made; the view is then "failure". */
  readonly session: GateSession | null;
  readonly state: GateState;
  readonly application: ApplicationLabel;
  readonly onRestore: () => void;
}

/**
 * Frames the current step: the failure page or the step on top, then the server notice, the gate's
 * own notice and the error. FailureView also appears whenever the session is null, whatever the
 * view says, so Step can rely on having one.
 */
export function GateForm({
  gate,
  session,
  state,
  application,
  onRestore,
}: GateFormProps): ReactElement {
  const { muted } = useZodaTheme();
  const { view, error, notice, unlockTrace } = state;
  // The hook runs on each render, with or without a session. Without one it receives null, as it
  // does where previousStep finds no step to return to.
  useStepBack(session && previousStep({ session, state }));
  // These two views show the error themselves, in the failure message and in the alert above the
  // recovery key, so a second line would repeat it. An unlock trace without an error line is drawn
  // by itself further down.
  const errorLine = view === "recovery-confirmation" || view === "failure" ? null : error;
  return (
    <AuthV3SetupSurface variant={COLUMNS[view]} step={view} {...application}>
      {view === "failure" || !session ? (
        <FailureView session={session} state={state} onRetry={() => void gate.retry()} />
      ) : (
        <Step key={view} session={session} state={state} onRestore={onRestore} />
      )}
      <View style={styles.serverNotice}>
        <ServerKeyReplacedNotice serverUrl={gate.expectedServerUrl} />
      </View>
      {notice ? (
        <Text role="status" style={[styles.notice, { color: muted }]}>
          {notice}
        </Text>
      ) : null}
      <SetupError message={displayUnlockError(errorLine)} trace={unlockTrace} />
      {!errorLine && unlockTrace ? <UnlockFailureTrace trace={unlockTrace} /> : null}
    </AuthV3SetupSurface>
  );
}

/**
 * GateForm keys this by view, so each change of view mounts it anew. Without the key,
 * "no-profiles" and "add-account" would share one EntryView and its local state.
 */
function Step({
  onRestore,
  ...props
}: GateViewProps & Pick<GateFormProps, "onRestore">): ReactElement | null {
  const { view, selected } = props.state;
  switch (view) {
    case "no-profiles":
    case "add-account":
      return <EntryView {...props} variant={view} onRestore={onRestore} />;
    case "chooser":
      return <Chooser session={props.session} />;
    case "locked":
      // Nothing is drawn until a profile is selected. The profile's id is the key, so going from
      // one locked account to another makes a new panel and drops the PIN typed for the first.
      return selected && <UnlockPanel key={selected.profileId} {...props} profile={selected} />;
    case "creating":
      return <CreateView {...props} />;
    case "recovery-confirmation":
      return <RecoveryKeyView {...props} />;
    case "recovering":
      return <RecoverView {...props} />;
    case "connecting":
      return <ConnectView {...props} />;
    default:
      // Views without a step of their own leave this place empty. "failure" does not get here, as
      // GateForm handles it before.
      return null;
  }
}

function Chooser({ session }: Pick<GateViewProps, "session">): ReactElement {
  const { store } = session;
  const { currentProfiles, otherProfiles } = session.serverProfiles();
  return (
    <>
      <AuthPageHeader title="Choose an account" subtitle="Accounts available on this device." />
      <AccountChooserList
        currentProfiles={currentProfiles}
        otherProfiles={otherProfiles}
        onChoose={(profile) => {
          // The list was drawn from an earlier look at the profiles. One that the session no
          // longer finds is ignored, and the chooser stays open.
          if (!session.findProfile(profile.profileId)) return;
          // Selection and navigation belong together, because "locked" draws its panel from the
          // selected profile.
          store.select(profile);
          store.navigate("locked");
        }}
        onAdd={() => store.navigate("add-account")}
      />
    </>
  );
}

const styles = StyleSheet.create({
  serverNotice: { alignSelf: "stretch", marginTop: SPACING.sm },
  notice: {
    ...Typography.text(FONT_SIZES.body),
    lineHeight: 20,
    marginTop: SPACING.sm,
    textAlign: "center",
  },
});
