/*
 * Adds a step counter with bars above a modal's content, and a Back button to its footer.
 * `WizardProgress` brings `step` into range before showing it, whereas `WizardDialog` compares the
 * value as given to decide on the button. Neither stores the step: `onBack` only reports the
 * press, and the display moves when the caller passes a new `step`.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { ControlButton } from "../../controls/buttons/buttons";
import { listKeys } from "../../controls/lists/listKeys";
import { ControlText } from "../../controls/text/controlText";
import { StandardModal, type StandardModalProps } from "../../overlays/standardModal";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";

export interface WizardProgressProps {
  /** The names of the steps. */
  readonly steps: readonly string[];
  /** Counted from 0. */
  readonly step: number;
  readonly testID?: string;
}

export function WizardProgress({
  steps,
  step,
  testID = "wizard-progress",
}: WizardProgressProps): ReactElement | null {
  const { muted, accent, surface3 } = useZodaTheme();
  // Without this the upper bound below would be −1, and there would be no step to show.
  if (steps.length === 0) return null;
  const shown = clamp(step, 0, steps.length - 1);
  // An empty name is dropped together with its separator. With the steps "Name" and "", step 0
  // reads "Step 1 of 2 · Name" and step 1 reads "Step 2 of 2".
  const label = [`Step ${shown + 1} of ${steps.length}`, steps[shown]].filter(Boolean).join(" · ");
  // The bars are hidden from assistive technology, since the label already says the same. They are
  // filled up to and including the shown step: two of three at step 1.
  return (
    <View role="progressbar" aria-label={label} testID={testID} style={styles.progress}>
      <ControlText size={12.5} color={muted} numberOfLines={1}>
        {label}
      </ControlText>
      <View aria-hidden style={styles.bars}>
        {listKeys(steps).map((key, index) => (
          <View
            key={key}
            testID={`${testID}-bar`}
            style={[styles.bar, { backgroundColor: index <= shown ? accent : surface3 }]}
          />
        ))}
      </View>
    </View>
  );
}

/**
 * `footerStart` is taken out because the Back button occupies that place.
 */
export interface WizardDialogProps
  extends Omit<StandardModalProps, "footerStart">,
    WizardProgressProps {
  readonly onBack?: () => void;
}

/** A standard modal that walks through numbered steps. The caller owns the current step. */
export function WizardDialog({
  steps,
  step,
  onBack,
  children,
  testID = "wizard-dialog",
  ...modal
}: WizardDialogProps): ReactElement {
  // The first step has nothing to go back to, so the button is missing there. While the modal is
  // busy it stays in place but is disabled.
  const back =
    onBack && step > 0 ? (
      <ControlButton
        label="Back"
        variant="ghost"
        disabled={modal.busy}
        testID={`${testID}-back`}
        onPress={() => onBack()}
      />
    ) : undefined;
  return (
    <StandardModal {...modal} testID={testID} footerStart={back}>
      <WizardProgress steps={steps} step={step} testID={`${testID}-progress`} />
      {children}
    </StandardModal>
  );
}

const styles = StyleSheet.create({
  progress: { gap: SPACING.sm, marginBottom: SPACING["3xl"] },
  bars: { flexDirection: "row", gap: SPACING.s },
  bar: { flex: 1, height: 3, borderRadius: RADIUS.mark },
});
