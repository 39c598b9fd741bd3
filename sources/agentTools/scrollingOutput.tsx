import { type ReactElement, useState } from "react";
import { type LayoutChangeEvent, ScrollView, type ScrollViewProps } from "react-native";

/**
 * Output that scrolls within its row. Only what is too high for it is a Tab stop, so that the keyboard can
 * scroll it.
 */
export function ScrollingOutput({
  label,
  ...view
}: ScrollViewProps & { readonly label: string }): ReactElement {
  const [room, setRoom] = useState(0);
  const [height, setHeight] = useState(0);
  return (
    <ScrollView
      {...view}
      {...(height > room && { tabIndex: 0, role: "group", "aria-label": label })}
      nestedScrollEnabled
      onLayout={({ nativeEvent }: LayoutChangeEvent) =>
        setRoom(Math.ceil(nativeEvent.layout.height))
      }
      onContentSizeChange={(_, contentHeight) => setHeight(contentHeight)}
    />
  );
}
