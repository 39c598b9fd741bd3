import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import { View } from "react-native";
import { PAGE_SCROLL_AT_REST, type PageScrollState } from "./pageScroll";

/** A place in a frame's head area that a header could move into. */
export interface PageHeaderSlot {
  readonly node: View;
  /** Returns the function that releases the slot. */
  claim(): () => void;
  readonly topPadding: number;
}

export const PageHeaderSlotContext = createContext<PageHeaderSlot | null>(null);

const PageScroll = createContext<PageScrollState | null>(null);

export interface StickyPageHeaderProps {
  /** Identifies the page whose scroll state the header shares. */
  readonly page?: string;
  readonly children?: ReactNode;
  readonly testID?: string;
}

/** Wraps a page's head. The head scrolls with the page in this client, so its state is always at rest. */
export function StickyPageHeader({ children, testID }: StickyPageHeaderProps): ReactElement {
  return (
    <PageScroll value={PAGE_SCROLL_AT_REST}>
      <View testID={testID}>{children}</View>
    </PageScroll>
  );
}

/** Null outside a `StickyPageHeader`. */
export function usePageScroll(): PageScrollState | null {
  return useContext(PageScroll);
}
