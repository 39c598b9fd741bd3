/** The pure rules by which a transcript follows its newest row. Distances are in points. */

export const DEFAULT_NEAR_BOTTOM_PX = 64;
export const DEFAULT_FAR_FROM_BOTTOM_PX = 240;
/** Zoomed pages report fractional positions that never quite reach the end. */
export const END_SLACK_PX = 2;
export const TRANSCRIPT_READER_BOTTOM_TOLERANCE_PX = 48;
export const WEB_OPENING_SCROLL_DELAYS_MS: readonly number[] = [0, 90, 260, 700, 1200, 1800];

export interface StickThresholds {
  readonly nearBottomPx?: number;
  readonly farFromBottomPx?: number;
}

export function getNextStuckToBottom({
  distanceFromBottom,
  currentlyStuck,
  farFromBottomPx = DEFAULT_FAR_FROM_BOTTOM_PX,
  nearBottomPx = DEFAULT_NEAR_BOTTOM_PX,
}: StickThresholds & {
  readonly distanceFromBottom: number;
  readonly currentlyStuck: boolean;
}): boolean {
  return distanceFromBottom <= (currentlyStuck ? farFromBottomPx : nearBottomPx);
}

/** A scroll to the newest row that waits for the next animation frame. */
export interface PendingBottomScroll {
  readonly animated: boolean;
  /** How many consecutive frames scroll, the first included. */
  readonly settleFrames: number;
  /** Further frames allowed while frames fall short of the end. */
  readonly retryFrames: number;
}

export function nextTranscriptScrollRequest(
  request: PendingBottomScroll,
  reachedEnd: boolean,
): PendingBottomScroll | null {
  const settleFrames = Math.max(0, request.settleFrames - 1);
  const retryFrames = Math.max(0, request.retryFrames - (reachedEnd ? 0 : 1));
  if (settleFrames === 0 && (reachedEnd || retryFrames === 0)) return null;
  return { animated: false, settleFrames, retryFrames };
}

export function readerMovedSinceProgrammaticScroll({
  programmaticTop,
  scrollTop,
  distanceFromBottom,
}: {
  readonly programmaticTop: number | null;
  readonly scrollTop: number;
  readonly distanceFromBottom: number;
}): boolean {
  return (
    programmaticTop !== null &&
    scrollTop < programmaticTop - 1 &&
    distanceFromBottom > TRANSCRIPT_READER_BOTTOM_TOLERANCE_PX
  );
}

export function getTranscriptDistanceFromBottom(
  contentHeight: number,
  scrollOffset: number,
  viewportHeight: number,
): number {
  return contentHeight - (scrollOffset + viewportHeight);
}

export function findTranscriptItemIndex<Item>(
  items: readonly Item[],
  keyExtractor: (item: Item, index: number) => string,
  key: string,
): number {
  return items.findIndex((item, index) => keyExtractor(item, index) === key);
}

export function estimateTranscriptItemScrollOffset(
  index: number,
  averageLength: number,
): number | null {
  const offset = index * averageLength;
  return Number.isFinite(offset) && index >= 0 && averageLength > 0 ? offset : null;
}

export function scrollTranscriptWebNodeToEnd(node: {
  scrollTop: number;
  readonly scrollHeight: number;
}): void {
  node.scrollTop = node.scrollHeight;
}
