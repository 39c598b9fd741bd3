import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement, ReactNode } from "react";
import { View } from "react-native";
import { press } from "./family";

/** A box of fixed height for a layout that fills its parent. */
export function Stage({
  height,
  children,
}: {
  readonly height: number;
  readonly children: ReactNode;
}): ReactElement {
  const { border } = useZodaTheme();
  return <View style={{ height, borderWidth: 1, borderColor: border }}>{children}</View>;
}

/** The width of a family whose states take the whole page. */
export const PAGE_WIDTH = 1248;

export const SAMPLE_FACTS = [
  { label: "Branch", value: "fix/retry" },
  { label: "Started", value: "09:12" },
];

export function sampleRows(...titles: string[]): ReactElement[] {
  return titles.map((title) => <ListRow key={title} icon="folder" title={title} onPress={press} />);
}
