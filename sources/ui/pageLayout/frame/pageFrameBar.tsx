/*
 * Builds the bar at the top of a page from an identity, a scope text and a group of controls.
 * PageFrameBar prepares these parts first and then chooses where they go: into the header of a
 * shared shell if the page is hosted in one, or else into a row of its own. PagePrimaryButton is
 * also used by the content column, so the action looks the same in both places.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { ControlButton } from "../../controls/buttons/buttons";
import { Slot } from "../../controls/slot";
import { HeaderActionScope } from "../../controls/styles/controlScopes";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { Breadcrumb, type BreadcrumbCrumb, useBreadcrumbTitleStyle } from "../headings/breadcrumb";
import { useIsSharedShellHosted } from "../shellHost/sharedShellHost";
import { SharedSurfaceHeader } from "../shellHost/sharedSurfaceHeader";

export const PAGE_FRAME_BAR_HEIGHT = 56;

export interface PageFramePrimaryAction {
  readonly label: string;
  readonly onPress: () => void;
  readonly icon?: string;
  readonly disabled?: boolean;
  readonly loading?: boolean;
  /** Takes the attention tone instead of the primary one. */
  readonly attention?: boolean;
  readonly accessibilityHint?: string;
  readonly testID?: string;
}

/**
 * attention is taken out of the props because it only selects the variant; the rest goes to the
 * button unchanged.
 */
export function PagePrimaryButton({ attention, ...button }: PageFramePrimaryAction): ReactElement {
  return (
    <Slot>
      <ControlButton {...button} size="sm" variant={attention ? "attention" : "primary"} />
    </Slot>
  );
}

export interface PageFrameBarProps {
  readonly title: string;
  /** A non-empty list replaces the title. */
  readonly breadcrumbs?: readonly BreadcrumbCrumb[];
  /** Follows the title, after a dot. */
  readonly scope?: string;
  readonly actions?: ReactNode;
  readonly primary?: PageFramePrimaryAction;
  readonly phone: boolean;
  /** The frame's own test id. */
  readonly testID: string;
}

export function PageFrameBar({
  title,
  breadcrumbs,
  scope,
  actions,
  primary,
  phone,
  testID,
}: PageFrameBarProps): ReactElement {
  const { muted, line } = useZodaTheme();
  const titleStyle = useBreadcrumbTitleStyle();
  // An undefined or empty list has to give null here, since the row below falls back to the title
  // only for null or undefined.
  const identity = breadcrumbs?.length ? (
    <Breadcrumb crumbs={breadcrumbs} testID={`${testID}-breadcrumb`} />
  ) : null;
  // An empty scope gives no accessory, so no lone dot is left after the title.
  const accessory = scope ? (
    <ControlText
      size={13}
      color={muted}
      numberOfLines={1}
      style={boxStyles.shrinkFirst}
    >{`· ${scope}`}</ControlText>
  ) : null;
  // Null instead of an empty fragment lets the row leave out the whole group when there is nothing
  // to show.
  const controls =
    actions || primary ? (
      <>
        {actions}
        {primary && <PagePrimaryButton {...primary} />}
      </>
    ) : null;
  // This hook call sits in a condition but still runs on each render, because nothing returns
  // before it. An early return added above would break the order of hooks.
  if (useIsSharedShellHosted()) {
    // The plain title is passed along even when a breadcrumb is the identity.
    return (
      <SharedSurfaceHeader
        testID={`${testID}-bar`}
        title={title}
        identity={identity}
        accessory={accessory}
        controls={controls}
      />
    );
  }
  // The identity side fills the free width, which keeps the controls at the right edge. The title
  // may shrink and is cut to one line.
  return (
    <View
      testID={`${testID}-bar`}
      style={[
        styles.row,
        styles.bar,
        { paddingLeft: phone ? SPACING.md : 28, borderBottomColor: line },
      ]}
    >
      <View style={[styles.row, boxStyles.fill]}>
        {identity ?? (
          <Text
            role="heading"
            aria-label={title}
            numberOfLines={1}
            style={[titleStyle, boxStyles.shrink]}
          >
            {title}
          </Text>
        )}
        {accessory}
      </View>
      {controls && (
        <View style={styles.row}>
          <HeaderActionScope>{controls}</HeaderActionScope>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  row: centredRow(SPACING.s),
  bar: { height: PAGE_FRAME_BAR_HEIGHT, paddingRight: SPACING.md, borderBottomWidth: 1 },
});
