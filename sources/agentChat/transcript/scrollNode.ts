/** Measures and moves the scrolling element of the browser's transcript list. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { END_SLACK_PX, getTranscriptDistanceFromBottom } from "./scrollRules";

/** A visible element, and where it was within the scrolled content when last seen. */
interface Anchor {
  readonly element: Element;
  readonly offset: number;
  readonly height: number;
}

export class ScrollNode {
  private element: HTMLElement | null = null;
  private rows: HTMLElement | null = null;
  private lastTop = 0;
  /** The greatest possible `lastTop` at that time. */
  private lastEnd = 0;
  /** The first visible row, then ever smaller parts of it, since the row may grow above the visible part. */
  private anchors: readonly Anchor[] = [];
  /** The content's height when the anchors were recorded. */
  private anchoredHeight = 0;
  private viewHeight = 0;

  readonly attach = (element: HTMLElement | null): void => {
    this.element = element;
  };

  readonly attachRows = (rows: HTMLElement | null): void => {
    this.rows = rows;
  };

  get distanceFromBottom(): number {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = this.element ?? {};
    return getTranscriptDistanceFromBottom(scrollHeight, scrollTop, clientHeight);
  }

  /** Whether the content is shorter than the view. A hidden list has no height and no room. */
  get hasRoom(): boolean {
    const { scrollHeight = 0, clientHeight = 0 } = this.element ?? {};
    return clientHeight > 0 && scrollHeight <= clientHeight;
  }

  /** Within one screen of the top. A hidden list has no height and is near nothing. */
  get isNearTop(): boolean {
    return this.element !== null && this.element.scrollTop < this.element.clientHeight;
  }

  get isNearBottom(): boolean {
    return this.element !== null && this.distanceFromBottom < this.element.clientHeight;
  }

  /** Whether anything in the list is selected. A caret alone selects nothing. */
  get hasSelection(): boolean {
    const selection = this.rows?.ownerDocument.getSelection();
    if (!this.rows || !selection || selection.isCollapsed) return false;
    return selection.containsNode(this.rows, true);
  }

  /**
   * How many rows there are from the first one to the end of the screen below the view. While anything is
   * selected, this and the next one count all rows.
   */
  get rowsToScreenBelow(): number {
    const limit = this.viewTop + 2 * (this.element?.clientHeight ?? 0);
    return this.countRows((row) => row.getBoundingClientRect().top < limit);
  }

  /** How many rows there are from the start of the screen above the view to the last one. */
  get rowsFromScreenAbove(): number {
    const limit = this.viewTop - (this.element?.clientHeight ?? 0);
    return this.countRows((row) => row.getBoundingClientRect().bottom > limit);
  }

  /** Notifies when the viewport or its content changes size; returns the function that stops it. */
  observeSize(listener: () => void): () => void {
    const content = this.element?.firstElementChild;
    if (!this.element || !content || typeof ResizeObserver === "undefined") return () => {};
    const observer = new ResizeObserver(listener);
    observer.observe(this.element);
    observer.observe(content);
    return () => observer.disconnect();
  }

  get isAtTop(): boolean {
    return !this.element?.scrollTop;
  }

  /**
   * Call on every scroll event. "up" means that the reader moved, by whatever device: the list's own
   * scrolls are recorded as they happen, and shrinking content moves the end and leaves the view there.
   */
  readScroll(): "up" | "other" {
    const { lastTop, lastEnd } = this;
    this.recordTop();
    const upwards = lastTop - this.lastTop;
    const movedUp =
      this.lastEnd === lastEnd
        ? upwards > 0
        : // A change of zoom also rounds the place anew.
          upwards >= 1 && this.distanceFromBottom > END_SLACK_PX;
    // Once the content has changed its size, the resize event that follows restores the anchors first.
    const isResized = this.element?.scrollHeight !== this.anchoredHeight;
    if (this.anchors.length === 0 || !isResized) this.recordAnchors();
    return movedUp ? "up" : "other";
  }

  scrollToOffset(offsetFromBottom: number, animated: boolean): void {
    const element = this.element;
    if (!element) return;
    const top = element.scrollHeight - element.clientHeight - offsetFromBottom;
    if (animated) element.scrollTo({ top, behavior: "smooth" });
    else this.moveTo(top);
    this.anchors = [];
  }

  scrollToTop(): void {
    this.moveTo(0);
    this.recordAnchors();
  }

  scrollToRow(rowIndex: number, viewPosition: number): void {
    const row = this.rows?.children[rowIndex];
    if (!this.element || !row) return;
    const freeHeight = this.element.clientHeight - row.clientHeight;
    this.moveTo(this.offsetOf(row) - viewPosition * freeHeight);
    this.recordAnchors();
  }

  /** Keeps what stands at the lower edge of the view there after the view changed its height. */
  followLowerEdge(): void {
    const lost = this.viewHeight - (this.element?.clientHeight ?? 0);
    // Any move, even to the same place, would end a scroll that is under way.
    if (lost !== 0) this.moveTo(this.lastTop + lost);
  }

  /** Keeps what the reader sees first where it is on screen after the content above it changed. */
  restoreAnchor(): void {
    const anchor = this.anchors.findLast(({ element }) => element.isConnected);
    if (this.element && anchor) {
      const { height, bottom } = anchor.element.getBoundingClientRect();
      const moved = this.offsetOf(anchor.element) - anchor.offset;
      // What is folded from its lower end would vanish above the view.
      const vanished = clamp(
        this.viewTop - (bottom - moved),
        0,
        Math.max(0, anchor.height - height),
      );
      const shift = moved - vanished;
      if (Math.abs(shift) >= 1) this.moveTo(this.element.scrollTop + shift);
    }
    this.recordAnchors();
  }

  private recordAnchors(): void {
    this.anchors = this.rows ? this.anchorsIn(this.rows) : [];
    this.anchoredHeight = this.element?.scrollHeight ?? 0;
    this.viewHeight = this.element?.clientHeight ?? 0;
  }

  private anchorsIn(parent: Element): Anchor[] {
    const { viewTop } = this;
    const element = Array.from(parent.children).find(
      (child) => child.getBoundingClientRect().bottom > viewTop,
    );
    if (!element) return [];
    const { top, height } = element.getBoundingClientRect();
    const isCut = top < viewTop && !scrolls(element);
    return [
      { element, height, offset: this.offsetOf(element) },
      ...(isCut ? this.anchorsIn(element) : []),
    ];
  }

  private get viewTop(): number {
    return this.element?.getBoundingClientRect().top ?? 0;
  }

  private countRows(counts: (row: Element) => boolean): number {
    const rows = Array.from(this.rows?.children ?? []);
    return this.hasSelection ? rows.length : rows.filter(counts).length;
  }

  private offsetOf(row: Element): number {
    const contentTop = this.element?.firstElementChild?.getBoundingClientRect().top ?? 0;
    return row.getBoundingClientRect().top - contentTop;
  }

  private moveTo(top: number): void {
    if (!this.element) return;
    this.element.scrollTop = top;
    this.recordTop();
  }

  private recordTop(): void {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = this.element ?? {};
    this.lastTop = scrollTop;
    this.lastEnd = scrollHeight - clientHeight;
  }
}

/** What scrolls by itself moves its parts without moving the transcript. */
function scrolls(element: Element): boolean {
  return getComputedStyle(element).overflowY !== "visible";
}
