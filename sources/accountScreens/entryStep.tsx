/*
 * Draws the first choice of the account setup: create an account, connect to one on another
 * device, recover one or restore a backup. It holds no state and does none of this itself; each
 * choice only calls the parent's callback. The variant and `pairingOnly` select the greeting,
 * while `hasAccounts` separately decides the label of the main button and whether there is a way
 * back.
 */
import { Button, ListRow, NavigationSectionLabel } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { AccountBrandMark } from "./setupSurface";
import { StepHeading } from "./stepHeading";

export interface AuthV3EntryStepProps {
  /** Whether this is the device's first account or an additional one. */
  readonly variant: "no-profiles" | "add-account";
  /** The device can only join an account that is open elsewhere. */
  readonly pairingOnly: boolean;
  /**
   * Independent of `variant`: this one follows the accounts that exist, the other the reason for
   * showing the step.
   */
  readonly hasAccounts: boolean;
  readonly onCreate: () => void;
  readonly onConnect: () => void;
  readonly onRecover: () => void;
  /** Pass this only if a backup can be restored. */
  readonly onRestore?: (() => void) | undefined;
  /**
   * Used only if `hasAccounts` is true, since otherwise there is no list to go back to.
   */
  readonly onBack: () => void;
}

/**
 * The keys are the values of `variant`, so a new variant needs an entry here before the lookup
 * type-checks. Each entry holds the regular texts and, under `pairing`, the ones that replace them
 * on a device that can only be paired.
 */
const GREETINGS = {
  "add-account": {
    title: "Add a Zanvo account",
    introduction: "Create a separate account, or bring an existing one to this device.",
    pairing: {
      title: "Pair another account",
      introduction: "Connect another account from an unlocked Zanvo Zoda client.",
    },
  },
  "no-profiles": {
    title: "Welcome to Zanvo",
    introduction: "Your projects, sessions, and agents.\nLet's get you set up.",
    pairing: {
      title: "Pair this device",
      introduction:
        "Connect from an unlocked Zanvo Zoda client. Nothing is loaded until an account is unlocked.",
    },
  },
} as const;

const OTHER_WAYS = "Already have an account?";

/** The first setup step: create, connect or recover an account. */
export function AuthV3EntryStep({
  variant,
  pairingOnly,
  hasAccounts,
  onCreate,
  onConnect,
  onRecover,
  onRestore,
  onBack,
}: AuthV3EntryStepProps): ReactElement {
  const { muted } = useZodaTheme();
  const greeting = GREETINGS[variant];
  // Works for both because they have the same two fields. For example, "add-account" with
  // `pairingOnly` gives "Pair another account", and without it "Add a Zanvo account".
  const { title, introduction } = pairingOnly ? greeting.pairing : greeting;
  // Restoring is offered only if the parent passes `onRestore` and this is the device's first
  // account. When an account is added the row stays hidden, even with the callback present.
  return (
    <View style={styles.step}>
      <AccountBrandMark size={54} />
      <StepHeading title={title} style={styles.title} />
      <Text style={[styles.introduction, { color: muted }]}>{introduction}</Text>
      <Button
        label={hasAccounts ? "Create a new account" : "Get started"}
        variant="primary"
        onPress={onCreate}
        style={styles.centred}
      />
      <Text style={[styles.note, { color: muted }]}>
        A new Zanvo account. No email or password required.
      </Text>
      <View style={styles.otherWays}>
        <NavigationSectionLabel>{OTHER_WAYS}</NavigationSectionLabel>
        <OtherWay
          icon="device-desktop"
          title="Connect from another device"
          subtitle="Use an account that is already open elsewhere."
          onPress={onConnect}
        />
        <OtherWay
          icon="cloud-download-alt"
          title="Recover an account"
          subtitle="Use your account name and recovery key."
          onPress={onRecover}
        />
        {onRestore && variant === "no-profiles" && (
          <OtherWay
            icon="cloud-download-alt"
            title="Restore from backup"
            subtitle="Restore this Cell from a local folder or S3-compatible storage."
            onPress={onRestore}
            testID="first-run-restore-backup"
          />
        )}
      </View>
      {hasAccounts && (
        <Button label="Back to accounts" variant="link" onPress={onBack} style={styles.centred} />
      )}
    </View>
  );
}

/**
 * Apart from the title, these fields go to `ListRow` under the same names, so a field added here
 * reaches the row as well.
 */
interface OtherWayProps {
  readonly icon: string;
  readonly title: string;
  readonly subtitle: string;
  readonly onPress: () => void;
  readonly testID?: string;
}

/**
 * Draws one of the alternatives below the main button. The title is taken out of the props because
 * it has to be wrapped, and the layout is set after the spread so that the rows look alike.
 */
function OtherWay({ title, ...row }: OtherWayProps): ReactElement {
  return (
    <ListRow
      {...row}
      // A string title would become the row's label and hide the subtitle from screen readers.
      title={<Text>{title}</Text>}
      subtitleLayout="stacked"
      subtitleNumberOfLines={2}
      trailingIcon="chevron-right"
    />
  );
}

/**
 * The step centres its children, which would shrink the list of other ways to the width of its
 * content. Its own width of 100% keeps the rows as wide as the step.
 */
const styles = StyleSheet.create({
  step: { width: "100%", alignItems: "center" },
  title: { marginTop: SPACING["3xl"] },
  introduction: {
    ...Typography.text(FONT_SIZES.base),
    lineHeight: 22,
    textAlign: "center",
    marginTop: SPACING.sm,
    marginBottom: SPACING["4xl"],
  },
  centred: { alignSelf: "center" },
  note: { ...Typography.text(FONT_SIZES.sm), textAlign: "center", marginTop: SPACING.md },
  otherWays: {
    width: "100%",
    gap: SPACING.xs,
    marginTop: SPACING["6xl"],
    marginBottom: SPACING.xl,
  },
});
