/**
 * Decides when a transcript follows new output and carries out scroll requests. It holds no view, so the
 * phone's list and the browser's share it. Positions count from the newest row, which is position 0.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { createStore } from "@zanvo/zoda/lib/store";
import {
  END_SLACK_PX,
  estimateTranscriptItemScrollOffset,
  getNextStuckToBottom,
  nextTranscriptScrollRequest,
  type PendingBottomScroll,
  type StickThresholds,
} from "./scrollRules";

/** Scroll events are not judged for this long after the list scrolled by itself. */
const BOTTOM_SCROLL_GRACE_MS = 700;
const ITEM_SCROLL_GRACE_MS = 1000;
const REAIM_DELAY_MS = 80;
const MAX_RETRIES = 4;
const DEFAULT_VIEW_POSITION = 0.35;

export interface TranscriptScrollRequest {
  /** A request is handled at most once per id. */
  readonly requestId: string | number;
  readonly key: string;
  /** 0 puts the item at the top of the viewport, 1 at the bottom. */
  readonly viewPosition?: number;
}

/** What the scroller needs of the list on screen. */
export interface TranscriptViewport {
  /** `offset` is the distance from the newest end. */
  scrollToOffset(offset: number, animated: boolean): void;
  scrollToPosition(position: number, viewPosition: number): void;
}

export interface TranscriptScrollerHost {
  viewport(): TranscriptViewport | null;
  /** The position of the key among the latest items, or null when it is not there. */
  positionOf(key: string): number | null;
  onBeforeScrollToItem(): void;
  /** While true, new output does not move the rows in sight, even if the list follows. */
  keepsStill?(): boolean;
}

interface ActiveScrollRequest {
  readonly key: string;
  readonly viewPosition: number;
  position: number;
  retries: number;
}

export class TranscriptScroller {
  readonly stuckToBottom = createStore(true);
  /**
   * The reader has come back to the very end, and nothing more is on its way. The list still does not
   * follow, so that all stays as it is, but it will once there is something new.
   */
  readonly restsAtEnd = createStore(false);
  /** The list would follow, but the host keeps the rows still, and the newest are out of sight. */
  readonly isHeldBack = createStore(false);
  /** While set, scrolling back to the bottom does not resume following. */
  private hasReaderIntent = false;
  private ignoreScrollUntil = 0;
  private pendingBottomScroll: PendingBottomScroll | null = null;
  private frame: number | null = null;
  private handledRequestId: TranscriptScrollRequest["requestId"] | null = null;
  private activeRequest: ActiveScrollRequest | null = null;
  private reaimTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly host: TranscriptScrollerHost) {}

  reset(): void {
    this.handledRequestId = null;
    this.follow({ animated: false, settleFrames: 1, retryFrames: 5 });
  }

  stop(): void {
    this.cancelBottomScroll();
    this.dropActiveRequest();
  }

  readonly jumpToLatest = (): void => {
    this.follow({ animated: true, settleFrames: 1, retryFrames: 2 });
  };

  get isFollowing(): boolean {
    return this.stuckToBottom.getSnapshot() && !this.host.keepsStill?.();
  }

  newestItemChanged(smooth: boolean): void {
    if (this.host.keepsStill?.()) return;
    if (!this.stuckToBottom.getSnapshot()) {
      if (this.restsAtEnd.getSnapshot()) this.jumpToLatest();
      return;
    }
    this.requestScrollToBottom({ animated: smooth, settleFrames: 1, retryFrames: 3 });
  }

  contentSizeChanged(smooth: boolean): void {
    if (!this.isFollowing) return;
    this.requestScrollToBottom({ animated: smooth, settleFrames: smooth ? 1 : 0, retryFrames: 2 });
  }

  /** Call it when the reader or the content's size has moved the end. */
  endMoved(distanceFromBottom: number, isSettled: boolean): void {
    const isAtEnd = distanceFromBottom <= END_SLACK_PX;
    this.restsAtEnd.set(isSettled && isAtEnd);
    this.isHeldBack.set(!isAtEnd && this.stuckToBottom.getSnapshot() && !this.isFollowing);
  }

  signalReaderIntent(): void {
    this.hasReaderIntent = true;
    this.unstick();
  }

  dragStarted(): void {
    this.ignoreScrollUntil = 0;
    this.unstick();
  }

  /** The key's own scroll begins some frames later, and until then events still report the end. */
  upwardKeyPressed(): void {
    this.ignoreScrollUntil = Date.now() + BOTTOM_SCROLL_GRACE_MS;
    this.unstick();
  }

  /** Can only resume following: content growth and the list's own scrolls must never end it. */
  scrolled(distanceFromBottom: number, thresholds: StickThresholds): void {
    if (this.stuckToBottom.getSnapshot() || this.hasReaderIntent) return;
    if (Date.now() < this.ignoreScrollUntil) return;
    this.stuckToBottom.set(
      getNextStuckToBottom({ ...thresholds, distanceFromBottom, currentlyStuck: false }),
    );
  }

  /** A request whose key is not among the items stays unhandled, so a later call can take it on. */
  scrollToItem({ requestId, key, viewPosition }: TranscriptScrollRequest): void {
    if (requestId === this.handledRequestId) return;
    this.dropActiveRequest();
    const position = this.host.positionOf(key);
    if (position === null) return;

    this.handledRequestId = requestId;
    const clamped = clamp(viewPosition ?? DEFAULT_VIEW_POSITION, 0, 1);
    this.activeRequest = { key, position, viewPosition: clamped, retries: 0 };
    this.signalReaderIntent();
    this.ignoreScrollUntil = Date.now() + ITEM_SCROLL_GRACE_MS;
    this.host.onBeforeScrollToItem();
    this.host.viewport()?.scrollToPosition(position, clamped);
  }

  /** The row is not measured yet: scroll to where it probably is, then aim again. */
  scrollToPositionFailed(position: number, averageLength: number): void {
    const request = this.activeRequest;
    if (request?.position !== position || request.retries >= MAX_RETRIES) return;
    request.retries += 1;
    const estimate = estimateTranscriptItemScrollOffset(position, averageLength);
    if (estimate !== null) this.host.viewport()?.scrollToOffset(estimate, false);
    this.ignoreScrollUntil = Date.now() + ITEM_SCROLL_GRACE_MS;
    clearTimeout(this.reaimTimer);
    this.reaimTimer = setTimeout(() => this.reaim(request), REAIM_DELAY_MS);
  }

  private reaim(request: ActiveScrollRequest): void {
    const position = this.host.positionOf(request.key);
    if (position === null) {
      this.dropActiveRequest();
      return;
    }
    request.position = position;
    this.host.viewport()?.scrollToPosition(position, request.viewPosition);
  }

  private follow(scroll: PendingBottomScroll): void {
    this.hasReaderIntent = false;
    this.dropActiveRequest();
    this.stuckToBottom.set(true);
    this.requestScrollToBottom(scroll);
  }

  private unstick(): void {
    this.cancelBottomScroll();
    this.stuckToBottom.set(false);
  }

  /** Requests made before the next frame merge into one scroll. */
  private requestScrollToBottom(scroll: PendingBottomScroll): void {
    this.ignoreScrollUntil = Date.now() + BOTTOM_SCROLL_GRACE_MS;
    const pending = this.pendingBottomScroll ?? scroll;
    this.pendingBottomScroll = {
      animated: pending.animated && scroll.animated,
      settleFrames: Math.max(pending.settleFrames, scroll.settleFrames),
      retryFrames: Math.max(pending.retryFrames, scroll.retryFrames),
    };
    this.frame ??= requestAnimationFrame(this.scrollToBottom);
  }

  private readonly scrollToBottom = (): void => {
    const scroll = this.pendingBottomScroll;
    this.pendingBottomScroll = scroll && nextTranscriptScrollRequest(scroll, true);
    this.frame = this.pendingBottomScroll ? requestAnimationFrame(this.scrollToBottom) : null;
    if (scroll) this.host.viewport()?.scrollToOffset(0, scroll.animated);
  };

  private cancelBottomScroll(): void {
    if (this.frame !== null) cancelAnimationFrame(this.frame);
    this.frame = null;
    this.pendingBottomScroll = null;
  }

  private dropActiveRequest(): void {
    clearTimeout(this.reaimTimer);
    this.activeRequest = null;
  }
}
