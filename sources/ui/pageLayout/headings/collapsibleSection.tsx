/*
 * Shows a titled header that folds the content below it. The open state lives either in the
 * caller, through `open`, or in the component itself, and both ways go through one toggle function
 * that also reports each press.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { View } from "react-native";
import { NavigationDisclosure } from "../../controls/lists/navigationRows";
import { touchHeight } from "../../tokens/phoneDensity";
import { SPACING } from "../../tokens/spacingTokens";
import { boxStyles } from "../boxStyles";

export const COLLAPSIBLE_SECTION_HEADER_HEIGHT = touchHeight(40);

export interface CollapsibleSectionProps {
  readonly title: string;
  /** Makes the section controlled. */
  readonly open?: boolean;
  readonly defaultOpen?: boolean;
  readonly onToggle?: (open: boolean) => void;
  readonly action?: ReactNode | ((revealed: boolean) => ReactNode);
  readonly headerHeight?: number;
  readonly accessibilityLabel?: string;
  /** Mounted only while the section is open. */
  readonly children?: ReactNode;
  readonly testID?: string;
}

export function CollapsibleSection({
  title,
  open,
  defaultOpen = true,
  onToggle,
  action,
  headerHeight = COLLAPSIBLE_SECTION_HEADER_HEIGHT,
  children,
  ...disclosure
}: CollapsibleSectionProps): ReactElement {
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  // Only undefined falls through to the section's own state, so an `open` of false still counts as
  // controlled.
  const isOpen = open ?? ownOpen;
  const toggle = (): void => {
    // In a controlled section the press only reports the wanted value, and nothing moves until the
    // caller passes a new `open`.
    if (open === undefined) setOwnOpen(!isOpen);
    onToggle?.(!isOpen);
  };
  // A plain node is wrapped in a function that ignores `revealed`, so both forms of `action` reach
  // the disclosure alike.
  const renderAction = typeof action === "function" ? action : () => action;
  return (
    <View>
      <NavigationDisclosure
        {...disclosure}
        label={title}
        open={isOpen}
        onToggle={toggle}
        actions={action ? renderAction : undefined}
        style={{ height: headerHeight, marginHorizontal: SPACING.s }}
        targetStyle={[boxStyles.fill, { height: headerHeight, gap: SPACING.xs }]}
      />
      {isOpen && children}
    </View>
  );
}
