/*
 * Shows texts at the sizes of the type scale and icons at several sizes, then the whole icon set.
 * Sizes and icon names are read from the shared tables, so an entry added there turns up here
 * without an edit.
 */
import { ControlIcon, ControlText, OnTitleLine } from "@zanvo/zoda/ui/controls/text/controlText";
import { KitIcon } from "@zanvo/zoda/ui/controls/uiKit";
import { SEMANTIC_ICONS } from "@zanvo/zoda/ui/icons/semanticIcons";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { View } from "react-native";
import type { ControlFamily } from "../family";

/**
 * The Set drops repeats, since several names in the scale may share a size and the size is used as
 * the React key below.
 */
const SIZES = [...new Set(Object.values(FONT_SIZES))];

/**
 * Prints the name under its icon, in a fixed width of 100 so that the icons form even columns.
 */
function namedIcon(name: string): ReactElement {
  return (
    <View key={name} style={{ width: 100, alignItems: "center", gap: 4 }}>
      <ControlIcon name={name} size={20} />
      <ControlText size={10}>{name}</ControlText>
    </View>
  );
}

export const textsAndIcons: ControlFamily = {
  title: "Texts and icons",
  states: {
    Text: SIZES.map((size) => <ControlText key={size} size={size}>{`Text ${size}`}</ControlText>),
    "Label of a control": SIZES.map((size) => (
      <ControlText key={size} controlLabel size={size}>{`Label ${size}`}</ControlText>
    )),
    "Icon sizes": [10, 12, 14, 16, 20, 24, 32].map((size) => (
      <ControlIcon key={size} name="robot" size={size} />
    )),
    "Kit icon, plain and accented": (
      <>
        <KitIcon name="rocket" />
        <KitIcon name="rocket" accent />
      </>
    ),
    "On the line of a title": (
      <>
        <ControlText size={20}>A title</ControlText>
        <OnTitleLine size={20} control>
          <ControlIcon name="info" size={32} />
        </OnTitleLine>
      </>
    ),
    "Every icon": Object.keys(SEMANTIC_ICONS).map(namedIcon),
  },
};
