/** Measures and moves the scrolling element of the browser's transcript list. */
import { getTranscriptDistanceFromBottom } from "./scrollRules";

/** Zoomed pages report fractional positions that never quite reach the end. */
const END_SLACK_PX = 2;

/** A visible row, and where it was within the scrolled content when last seen. */
interface Anchor {
  readonly row: Element;
  readonly offset: number;
}

export class ScrollNode {
  private element: HTMLElement | null = null;
  private rows: HTMLElement | null = null;
  private lastTop = 0;
  private anchor: Anchor | null = null;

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

  /** Within one screen of the top. A hidden list has no height and is near nothing. */
  get isNearTop(): boolean {
    return this.element !== null && this.element.scrollTop < this.element.clientHeight;
  }

  get isNearBottom(): boolean {
    return this.element !== null && this.distanceFromBottom < this.element.clientHeight;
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

  /**
   * Call on every scroll event. "up" means that the reader moved, by whatever device: the list's own
   * scrolls are recorded as they happen, and shrinking content leaves the view at its end.
   */
  readScroll(): "up" | "other" {
    const top = this.element?.scrollTop ?? 0;
    const movedUp = top < this.lastTop && this.distanceFromBottom > END_SLACK_PX;
    this.lastTop = top;
    this.recordAnchor();
    return movedUp ? "up" : "other";
  }

  scrollToOffset(offsetFromBottom: number, animated: boolean): void {
    const element = this.element;
    if (!element) return;
    const top = element.scrollHeight - element.clientHeight - offsetFromBottom;
    if (animated) element.scrollTo({ top, behavior: "smooth" });
    else this.moveTo(top);
    this.anchor = null;
  }

  scrollToRow(rowIndex: number, viewPosition: number): void {
    const row = this.rows?.children[rowIndex];
    if (!this.element || !row) return;
    const freeHeight = this.element.clientHeight - row.clientHeight;
    this.moveTo(this.offsetOf(row) - viewPosition * freeHeight);
    this.recordAnchor();
  }

  /** Keeps the first visible row where it is on screen after the content above it changed. */
  restoreAnchor(): void {
    const { element, anchor } = this;
    if (element && anchor?.row.isConnected) {
      const shift = this.offsetOf(anchor.row) - anchor.offset;
      if (Math.abs(shift) >= 1) this.moveTo(element.scrollTop + shift);
    }
    this.recordAnchor();
  }

  private recordAnchor(): void {
    const viewTop = this.element?.getBoundingClientRect().top ?? 0;
    const rows = Array.from(this.rows?.children ?? []);
    const row = rows.find((candidate) => candidate.getBoundingClientRect().bottom > viewTop);
    this.anchor = row ? { row, offset: this.offsetOf(row) } : null;
  }

  private offsetOf(row: Element): number {
    const contentTop = this.element?.firstElementChild?.getBoundingClientRect().top ?? 0;
    return row.getBoundingClientRect().top - contentTop;
  }

  private moveTo(top: number): void {
    if (!this.element) return;
    this.element.scrollTop = top;
    this.lastTop = this.element.scrollTop;
  }
}
