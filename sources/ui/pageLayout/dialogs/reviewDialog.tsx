/*
 * Fills a `StandardModal` with permissions, the caller's own content, foldable details and a note,
 * in that order. Permissions, details and note are left out when they are empty. Props that are
 * not used here go on to the modal as they are, and the caller's `children` end up inside this
 * layout instead of directly in the modal.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { KeyValueList, type KeyValueListRow } from "../../controls/lists/keyValueList";
import { PageContentScope } from "../../controls/styles/controlScopes";
import { ControlIcon, ControlText } from "../../controls/text/controlText";
import { StandardModal, type StandardModalProps } from "../../overlays/standardModal";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";
import { CollapsibleSection } from "../headings/collapsibleSection";

export interface ReviewDialogProps extends StandardModalProps {
  readonly permissions?: readonly KeyValueListRow[];
  /** Folded away at first. */
  readonly details?: ReactNode;
  /**
   * Heads the foldable section, and has no effect without `details`.
   */
  readonly detailsLabel?: string;
  readonly note?: string;
}

/** A standard modal that lays out what the user should review before confirming. */
export function ReviewDialog({
  permissions = [],
  details,
  detailsLabel = "Details",
  note,
  children,
  testID = "review-dialog",
  ...modal
}: ReviewDialogProps): ReactElement {
  const { textSubtle, muted } = useZodaTheme();
  // `testID` was taken out of `modal` to give it a default, so it has to be handed on separately.
  // The ids of the permissions, details and note build on it.
  return (
    <StandardModal {...modal} testID={testID}>
      <View style={styles.body}>
        {permissions.length > 0 && (
          <KeyValueList rows={permissions} testID={`${testID}-permissions`} />
        )}
        <PageContentScope>{children}</PageContentScope>
        {details ? (
          <CollapsibleSection title={detailsLabel} defaultOpen={false} testID={`${testID}-details`}>
            {details}
          </CollapsibleSection>
        ) : null}
        {note ? (
          <View testID={`${testID}-note`} style={styles.note}>
            <View style={styles.noteIcon}>
              <ControlIcon name="info" color={textSubtle} />
            </View>
            <ControlText size={13} color={muted} style={boxStyles.fill}>
              {note}
            </ControlText>
          </View>
        ) : null}
      </View>
    </StandardModal>
  );
}

/**
 * The note's row is aligned at its top, so that the icon stays beside the first line of a long
 * note. The small margin moves the icon down a little towards the middle of that line.
 */
const styles = StyleSheet.create({
  body: { gap: SPACING.xl },
  note: { flexDirection: "row", alignItems: "flex-start", gap: SPACING.md },
  noteIcon: { marginTop: 1 },
});
