import { memo, type ReactNode } from "react";
import type { TranscriptRow } from "./listTypes";

function ListRow<Item>({
  item,
  index,
  renderItem,
}: TranscriptRow<Item> & { readonly renderItem: (row: TranscriptRow<Item>) => ReactNode }) {
  return renderItem({ item, index });
}

/** Renders again only when its item, its index or the renderer changes. `memo` drops the type parameter. */
export const MemoListRow = memo(ListRow) as typeof ListRow;
