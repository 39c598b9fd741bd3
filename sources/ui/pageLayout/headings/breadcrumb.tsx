/*
 * Draws a trail of page names that ends at the current page. Breadcrumb walks the crumbs in order
 * and hands each one before the last to Ancestor, which draws a link or plain text followed by a
 * separator. The last crumb is drawn in place as plain text, in the style that the exported hook
 * builds from the theme.
 */
import type { ReactElement } from "react";
import { StyleSheet, Text, type TextStyle, View } from "react-native";
import { roleOnThisPlatform } from "../../controls/accessibilityRoles";
import { ControlPressable } from "../../controls/interaction";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { textSize } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";

export interface BreadcrumbCrumb {
  readonly id?: string;
  readonly label: string;
  /** Ignored on the last crumb, which is the current page. */
  readonly onPress?: () => void;
}

export interface BreadcrumbProps {
  /** Outermost first. */
  readonly crumbs: readonly BreadcrumbCrumb[];
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

const CRUMB_TEXT: TextStyle = { fontSize: textSize(13), fontWeight: "400" };

/** The style of the current crumb. Headers use it for a lone title, so that the two look alike. */
export function useBreadcrumbTitleStyle(): TextStyle {
  const { text, paletteVariant } = useZodaTheme();
  return { ...CRUMB_TEXT, color: text, fontWeight: paletteVariant === "suite" ? "500" : "600" };
}

export function Breadcrumb({
  crumbs,
  accessibilityLabel = "Breadcrumb",
  testID = "shell-breadcrumb",
}: BreadcrumbProps): ReactElement | null {
  const titleStyle = useBreadcrumbTitleStyle();
  // The style hook above has to run before this return, so that the hook order stays the same when
  // an empty trail is filled later.
  if (crumbs.length === 0) return null;
  return (
    <View
      testID={testID}
      accessibilityRole={roleOnThisPlatform("navigation")}
      aria-label={accessibilityLabel}
      style={styles.trail}
    >
      {crumbs.map((crumb, index) => {
        // The index keeps crumbs without an id apart when their labels match: two crumbs labelled
        // "Runs" at 1 and 2 get the keys "1:Runs" and "2:Runs".
        const key = crumb.id ?? `${index}:${crumb.label}`;
        const crumbTestID = `${testID}-${crumb.id ?? index}`;
        // Of three crumbs, indexes 0 and 1 become ancestors, and index 2 is the current page.
        if (index < crumbs.length - 1)
          return <Ancestor key={key} crumb={crumb} testID={crumbTestID} />;
        return (
          <Text
            key={key}
            testID={crumbTestID}
            aria-label={`Current: ${crumb.label}`}
            numberOfLines={1}
            style={[titleStyle, boxStyles.shrink]}
          >
            {crumb.label}
          </Text>
        );
      })}
    </View>
  );
}

/**
 * The separator is drawn here rather than by the trail, so none follows the current crumb. It is
 * hidden from screen readers, which would otherwise read it between the names.
 */
function Ancestor({
  crumb: { label, onPress },
  testID,
}: {
  readonly crumb: BreadcrumbCrumb;
  readonly testID: string;
}): ReactElement {
  const { text, muted, textFaint } = useZodaTheme();
  const box = [boxStyles.shrinkFirst, styles.ancestor];
  return (
    <>
      {onPress ? (
        <ControlPressable
          role="link"
          aria-label={label}
          testID={testID}
          hitSlop={6}
          onPress={() => onPress()}
          style={box}
        >
          {({ hovered }) => (
            <Text numberOfLines={1} style={[CRUMB_TEXT, { color: hovered ? text : muted }]}>
              {label}
            </Text>
          )}
        </ControlPressable>
      ) : (
        <Text
          testID={testID}
          aria-label={label}
          numberOfLines={1}
          style={[CRUMB_TEXT, box, { color: muted }]}
        >
          {label}
        </Text>
      )}
      <Text aria-hidden style={[CRUMB_TEXT, { color: textFaint }]}>
        ›
      </Text>
    </>
  );
}

const styles = StyleSheet.create({
  trail: { ...centredRow(SPACING.sm), flexShrink: 1, minWidth: 0, maxWidth: "100%" },
  ancestor: { maxWidth: 220 },
});
