import type { ReactNode, Ref } from "react";
import type { ScrollViewProps, StyleProp, ViewStyle } from "react-native";
import type { StickThresholds } from "./scrollRules";
import type { TranscriptScroller, TranscriptViewport } from "./transcriptScroller";

export interface TranscriptRow<Item> {
  readonly item: Item;
  /** The index in `items`, oldest first. */
  readonly index: number;
}

export interface TranscriptContentProps<Item>
  extends StickThresholds,
    Pick<
      ScrollViewProps,
      "keyboardShouldPersistTaps" | "keyboardDismissMode" | "scrollEventThrottle"
    > {
  /** Oldest first. */
  readonly items: readonly Item[];
  readonly keyExtractor: (item: Item, index: number) => string;
  readonly renderItem: (row: TranscriptRow<Item>) => ReactNode;
  /** Above the oldest item. */
  readonly header?: ReactNode;
  /** Below the newest item. */
  readonly footer?: ReactNode;
  readonly contentContainerStyle?: StyleProp<ViewStyle>;
  readonly surfaceStyle?: StyleProp<ViewStyle>;
  /** Animates the scrolls that follow new output. */
  readonly smoothContentSizeFollow?: boolean;
  /** Nothing more is on its way, so a reader at the very end has seen it all. */
  readonly isSettled?: boolean;
  /** Renders all rows at once. */
  readonly webRenderAll?: boolean;
}

/** The props of the phone's list and of the browser's. */
export interface TranscriptListProps<Item> extends TranscriptContentProps<Item> {
  readonly scroller: TranscriptScroller;
  readonly viewportRef: Ref<TranscriptViewport>;
  /** Lies over the list, at its newest end. */
  readonly jumpControl?: ReactNode;
}
