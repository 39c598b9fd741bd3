/*
 * Builds the titled modals of the app on top of `StandardModalFrame`, which does the sizing,
 * backdrop and focus. `StandardModal` turns plain props into a header and a footer and decides
 * whether closing is possible at the moment. `Dialog` reduces that further to a confirmation with
 * a description and at most two footer buttons. `ModalHeader` is independent of both and draws a
 * title row for panels that are laid out by other means.
 */
import type { ReactElement, ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { ControlButton, ControlIconButton } from "../controls/buttons/buttons";
import { FORM_METRICS, FormCancelButton, FormDescription, FormHeader } from "../forms/formSurface";
import { ZanvoIcon } from "../icons/productIcon";
import { useZodaTheme } from "../theme/zodaThemeHooks";
import { SPACING } from "../tokens/spacingTokens";
import { Typography } from "../tokens/typeScale";
import { StandardModalFrame, type StandardModalFrameProps } from "./standardModalFrame";

export { Overlay } from "./overlay";

export interface StandardModalPrimaryAction {
  readonly label: string;
  /** "danger" or "attention". Any other tone looks primary. */
  readonly tone?: string;
  /**
   * `Dialog` sets this from its `busy`.
   */
  readonly loading?: boolean;
  readonly disabled?: boolean;
  /** See `ControlPressable`. */
  readonly aimedAt?: string;
  /**
   * May be left out, in which case a press does nothing.
   */
  readonly onPress?: () => void;
  /**
   * Defaults to the modal's own ID with "-confirm" added, if it has one.
   */
  readonly testID?: string;
}

export interface StandardModalProps extends Omit<StandardModalFrameProps, "header"> {
  /** Continues the title, muted. */
  readonly titleNote?: string;
  readonly icon?: string;
  readonly subtitle?: string;
  /**
   * Drops the subtitle and the header's close button too. The title still names the dialog for
   * screen readers, because the frame receives it separately.
   */
  readonly headerless?: boolean;
  readonly headerTestID?: string;
  /** Data attributes for the header, in browsers. */
  readonly headerDataSet?: Readonly<Record<string, string>>;
  /** Called by the cancel button instead of `onClose`. */
  readonly onCancel?: () => void;
  readonly primary?: StandardModalPrimaryAction;
  /**
   * Giving this alone is enough to show a footer. Without it the button reads "Cancel" beside a
   * primary action and "Close" otherwise.
   */
  readonly cancelLabel?: string;
  /** Rendered at the start of the footer's row. */
  readonly footerStart?: ReactNode;
}

/** A modal with a title. It cannot be closed while busy. */
export function StandardModal({
  title,
  titleNote,
  icon,
  subtitle,
  headerless = false,
  headerTestID,
  headerDataSet,
  onClose,
  onCancel,
  dismissible = true,
  busy,
  primary,
  cancelLabel,
  footerStart,
  footer,
  testID,
  ...frame
}: StandardModalProps): ReactElement {
  // The one place that decides about closing. The frame, the header and the cancel button share
  // this value, so when it is undefined, Escape, the back button and the backdrop do nothing
  // either. `dismissible` is therefore not passed on to the frame.
  const close = busy || !dismissible ? undefined : onClose;
  const tone = primary?.tone;
  // "modal" and "cancel" give "modal-cancel". Without a `testID` the parts get none, rather than
  // "undefined-cancel".
  const derivedID = (suffix: string) => testID && `${testID}-${suffix}`;

  // Null, not an empty view, so that the frame reserves no height for a header.
  const header = headerless ? null : (
    <View testID={headerTestID} {...(headerDataSet && { dataSet: headerDataSet })}>
      <FormHeader
        title={title ?? ""}
        titleNote={titleNote}
        icon={icon}
        onClose={close}
        disabled={busy}
        testID={derivedID("header")}
      />
      {subtitle ? <FormDescription>{subtitle}</FormDescription> : null}
    </View>
  );
  // Any of the three props brings the footer, and the cancel button comes with it. `onCancel`
  // takes precedence over `close`, so it still runs in a modal that is not dismissible, but not
  // while busy, when the button is disabled.
  const standardFooter = (primary || footerStart || cancelLabel) && (
    <>
      {footerStart ? <View style={styles.footerStart}>{footerStart}</View> : null}
      <FormCancelButton
        label={cancelLabel ?? (primary ? "Cancel" : "Close")}
        disabled={busy}
        onPress={onCancel ?? close}
        testID={derivedID("cancel")}
      />
      {primary && (
        <ControlButton
          label={primary.label}
          variant={tone === "danger" || tone === "attention" ? tone : "primary"}
          loading={primary.loading}
          disabled={primary.disabled}
          aimedAt={primary.aimedAt}
          onPress={() => primary.onPress?.()}
          testID={primary.testID ?? derivedID("confirm")}
        />
      )}
    </>
  );

  // The spread comes first, so that the values worked out above win over it. An own `footer`
  // replaces the standard one completely, including its cancel button.
  return (
    <StandardModalFrame
      {...frame}
      title={title}
      testID={testID}
      busy={busy}
      onClose={close}
      header={header}
      footer={footer ?? standardFooter}
    />
  );
}

export interface DialogProps {
  readonly visible: boolean;
  readonly title?: string;
  readonly icon?: string;
  readonly description?: string;
  readonly children?: ReactNode;
  readonly onClose?: () => void;
  /** The confirm button renders only if both this and `onConfirm` are given. */
  readonly confirmLabel?: string;
  /**
   * Does not close the dialog; the owner has to set `visible` to false.
   */
  readonly onConfirm?: () => void;
  readonly busy?: boolean;
  /**
   * Removes the confirm button as well, which leaves the header's close button, Escape and the
   * backdrop.
   */
  readonly hideFooter?: boolean;
  readonly testID?: string;
}

/** A simplified `StandardModal` for confirmations. */
export function Dialog({
  description,
  confirmLabel,
  onConfirm,
  busy = false,
  hideFooter = false,
  ...modal
}: DialogProps): ReactElement {
  // Hiding the footer must also drop the action, because `StandardModal` shows a footer whenever
  // it gets a `primary`.
  const primary =
    !hideFooter && confirmLabel && onConfirm
      ? { label: confirmLabel, aimedAt: confirmLabel, onPress: onConfirm, loading: busy }
      : undefined;
  // `cancelLabel` stays undefined in two cases: with an action, where `StandardModal` fills in
  // "Cancel", and with a hidden footer, where any label would bring the footer back.
  return (
    <StandardModal
      {...modal}
      subtitle={description}
      busy={busy}
      animationType="none"
      primary={primary}
      cancelLabel={hideFooter || primary ? undefined : "Close"}
    />
  );
}

export interface ModalHeaderProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly icon?: string;
  /**
   * Without it no close button is drawn.
   */
  readonly onClose?: () => void;
  readonly closeLabel?: string;
  readonly style?: StyleProp<ViewStyle>;
}

/** A modal's title row on its own. */
export function ModalHeader({
  title,
  subtitle,
  icon,
  onClose,
  closeLabel = `Close ${title}`,
  style,
}: ModalHeaderProps): ReactElement {
  const palette = useZodaTheme();
  // The subtitle has vertical margins of its own, so the row's bottom padding is dropped when
  // there is one. The caller's `style` comes last and can override both colour and padding.
  return (
    <View
      style={[
        styles.header,
        { backgroundColor: palette.card, paddingBottom: subtitle ? 0 : SPACING.xs },
        style,
      ]}
    >
      {icon ? (
        <View style={styles.headerIcon}>
          <ZanvoIcon name={icon} size={22} color={palette.accent} accessible={false} />
        </View>
      ) : null}
      <View style={styles.titles}>
        <Text role="heading" aria-level={2} style={[styles.title, { color: palette.text }]}>
          {title}
        </Text>
        {subtitle ? (
          <Text style={[styles.subtitle, { color: palette.muted }]}>{subtitle}</Text>
        ) : null}
      </View>
      {onClose && (
        <ControlIconButton icon="close" accessibilityLabel={closeLabel} onPress={() => onClose()} />
      )}
    </View>
  );
}

/**
 * The automatic right margin of `footerStart` pushes the buttons to the far end of the row.
 * `headerIcon` is as high as one title line (28), so the icon stays centred on the first line when
 * the title wraps. `minWidth: 0` lets a long title shrink instead of pushing the close button out.
 */
const styles = StyleSheet.create({
  footerStart: { flexDirection: "row", alignItems: "center", gap: 18, marginRight: "auto" },
  header: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.md,
    paddingTop: FORM_METRICS.insetTop,
    paddingHorizontal: FORM_METRICS.insetX,
  },
  headerIcon: { height: 28, justifyContent: "center" },
  titles: { flex: 1, minWidth: 0 },
  title: { ...Typography.text(22, "semiBold"), lineHeight: 28 },
  subtitle: { ...Typography.text(14), lineHeight: 21, marginVertical: SPACING.xs },
});
