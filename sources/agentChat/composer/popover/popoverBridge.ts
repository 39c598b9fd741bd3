/** The state of a popover host for one owner: what is presented, where, and why it ended. */
import { createStore } from "@zanvo/zoda/lib/store";
import type { ReactNode, RefObject } from "react";
import type { LayoutRectangle } from "react-native";
import type { AgentUiTheme } from "../../runtime/agentUiTheme";
import {
  LAYOUT_SETTLE_MS,
  layoutKey,
  type MeasurableView,
  measureAnchorIn,
} from "../windowRectangle";

/** After these the focus goes back to the popover's owner. */
const USER_REASONS = ["close", "outside", "back", "selection"] as const;
export type PopoverDismissReason =
  (typeof USER_REASONS)[number] | "source" | "owner" | "superseded";

export interface PopoverRenderArgs {
  /** The trigger's rectangle, relative to the viewport. */
  readonly anchorLocal: LayoutRectangle;
  readonly viewportSize: { readonly width: number; readonly height: number };
  /** False once this content has been replaced, moved or dismissed. */
  readonly isCurrent: () => boolean;
  readonly dismiss: (reason: PopoverDismissReason) => void;
}

export type PopoverRenderer = (args: PopoverRenderArgs) => ReactNode;

export interface PopoverRequest {
  readonly activation: unknown;
  /** Live until the portal withdraws the request. */
  readonly lease: { live: boolean };
  readonly trigger: MeasurableView;
  readonly sourceIsCurrent: () => boolean;
  readonly onDismiss: (reason: PopoverDismissReason) => void;
  readonly onRestoreFocus: () => void;
  /** A token that each update replaces: it tells stale content from current. */
  content: unknown;
  theme: AgentUiTheme;
  render: PopoverRenderer;
}

/** Both in window coordinates. */
export interface PopoverGeometry {
  readonly viewport: LayoutRectangle;
  readonly anchor: LayoutRectangle;
}

export interface PopoverPresentation {
  readonly id: number;
  readonly request: PopoverRequest;
  readonly geometry: PopoverGeometry | null;
}

/** The host replaces its bridge with its owner, so nothing of an earlier owner can show. */
export class NativePopoverBridge {
  readonly presentation = createStore<PopoverPresentation | null>(null);
  private live = false;
  private presentations = 0;
  /** Raised to disown measurements that are still in flight. */
  private measurement = 0;
  private lastLayout = "";
  private remeasureTimer: ReturnType<typeof setTimeout> | undefined;
  private focusCandidate: PopoverRequest | null = null;

  constructor(
    private readonly viewport: RefObject<MeasurableView | null>,
    private readonly isOwned: () => boolean,
  ) {}

  /** Goes live; the returned function ends this owner's time. */
  activate(): () => void {
    this.live = true;
    return () => {
      this.live = false;
      this.focusCandidate = null;
      if (this.request) this.dismiss(this.request, "owner");
    };
  }

  isCurrent(): boolean {
    return this.live && this.isOwned();
  }

  isVisible(request: PopoverRequest): boolean {
    return (
      this.request === request &&
      request.lease.live &&
      this.isCurrent() &&
      request.sourceIsCurrent()
    );
  }

  present(request: PopoverRequest): void {
    // A portal's layout effect runs before its host's, which makes the bridge live.
    queueMicrotask(() => {
      if (!request.lease.live) return;
      if (!this.isCurrent() || !request.sourceIsCurrent()) return request.onDismiss("owner");
      if (this.request && this.request !== request) this.dismiss(this.request, "superseded");
      this.focusCandidate = null;
      this.lastLayout = "";
      this.disownMeasurement();
      this.presentations += 1;
      this.presentation.set({ id: this.presentations, request, geometry: null });
      queueMicrotask(() => this.measure(request));
    });
  }

  update(
    request: PopoverRequest,
    content: unknown,
    render: PopoverRenderer,
    theme: AgentUiTheme,
  ): void {
    request.content = content;
    request.render = render;
    request.theme = theme;
    if (this.request === request) this.presentation.update((current) => current && { ...current });
  }

  /** Hides the content until it has been measured again. */
  invalidate(request: PopoverRequest): void {
    if (this.request !== request) return;
    this.disownMeasurement();
    this.setGeometry(null);
    this.remeasureTimer = setTimeout(() => this.measure(request), LAYOUT_SETTLE_MS);
  }

  release(request: PopoverRequest): void {
    this.dismiss(request, "source");
  }

  /** Handles a back press; false when there is nothing to dismiss. */
  dismissCurrent(): boolean {
    const { request } = this;
    if (!this.live || !request) return false;
    this.dismiss(request, "back");
    return true;
  }

  dismiss(request: PopoverRequest, reason: PopoverDismissReason): void {
    if (this.request !== request) return;
    const restoresFocus = USER_REASONS.some((user) => user === reason) && this.canShow(request);
    this.disownMeasurement();
    this.focusCandidate = restoresFocus ? request : null;
    this.presentation.set(null);
    if (request.lease.live) request.onDismiss(reason);
  }

  viewportLaidOut(layout: LayoutRectangle): void {
    if (!this.request || layoutKey(layout) === this.lastLayout) return;
    // The first report may only confirm what was just measured; hiding the content would flicker.
    const measured = this.lastLayout ? null : this.presentation.getSnapshot()?.geometry?.viewport;
    this.lastLayout = layoutKey(layout);
    if (!measured || !isSameSize(measured, layout)) this.invalidate(this.request);
  }

  /** Called by the host before each paint. */
  dismissIfStale(): void {
    if (this.request && !this.canShow(this.request)) this.dismiss(this.request, "owner");
  }

  /** Called by the host after each render. */
  restoreFocus(): void {
    const request = this.focusCandidate;
    this.focusCandidate = null;
    if (!request || this.request || !this.isCurrent()) return;
    if (request.trigger.isConnected !== false && request.sourceIsCurrent())
      request.onRestoreFocus();
  }

  renderArgs(request: PopoverRequest, geometry: PopoverGeometry): PopoverRenderArgs {
    const { viewport, anchor } = geometry;
    const { content } = request;
    return {
      anchorLocal: { ...anchor, x: anchor.x - viewport.x, y: anchor.y - viewport.y },
      viewportSize: { width: viewport.width, height: viewport.height },
      isCurrent: () =>
        this.canShow(request) &&
        request.content === content &&
        this.presentation.getSnapshot()?.geometry === geometry,
      dismiss: (reason) => this.dismiss(request, reason),
    };
  }

  private get request(): PopoverRequest | undefined {
    return this.presentation.getSnapshot()?.request;
  }

  private canShow(request: PopoverRequest): boolean {
    return this.isVisible(request) && request.trigger.isConnected !== false;
  }

  private measure(request: PopoverRequest): void {
    if (!this.canShow(request) || this.presentation.getSnapshot()?.geometry) return;
    this.measurement += 1;
    const { measurement } = this;
    const isCurrent = () => this.measurement === measurement && this.canShow(request);
    measureAnchorIn(this.viewport.current, request.trigger, isCurrent, (viewport, anchor) =>
      this.setGeometry({ viewport, anchor }),
    );
  }

  private disownMeasurement(): void {
    this.measurement += 1;
    clearTimeout(this.remeasureTimer);
  }

  private setGeometry(geometry: PopoverGeometry | null): void {
    this.presentation.update((current) => current && { ...current, geometry });
  }
}

/** A browser reports layouts in whole pixels. */
function isSameSize(left: LayoutRectangle, right: LayoutRectangle): boolean {
  return Math.abs(left.width - right.width) < 1 && Math.abs(left.height - right.height) < 1;
}
