/**
 * Shows the suggestion list above the whole screen, since the composer's own ancestors clip it.
 * The portal stands in the composer; the host, around the screen, measures and renders the popup.
 */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useContext,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
} from "react";
import { type LayoutRectangle, StyleSheet, View } from "react-native";
import { agentPointerEventStyles } from "../../messages/pointerEventStyles";
import { AgentUiThemeProvider, useAgentUiTheme } from "../../runtime/agentUiTheme";
import {
  LAYOUT_SETTLE_MS,
  layoutKey,
  type MeasurableView,
  measureAnchorIn,
} from "../windowRectangle";
import { placePopup } from "./popupPlacement";

/** Check `isCurrent` before acting on a press: the popup may have been replaced since. */
export type PopupRenderer = (maxHeight: number, isCurrent: () => boolean) => ReactNode;

/** One presentation. Its identity is the lease: it counts only while it is the latest. */
interface PopupRequest {
  readonly anchorRef: RefObject<MeasurableView | null>;
  readonly rows: number;
  readonly horizontalInset: number;
  readonly render: PopupRenderer;
}

interface Geometry {
  readonly keyboardTop: number | null;
  readonly topInset: number;
}

interface Popup {
  readonly request: PopupRequest;
  readonly geometry: Geometry;
  readonly rect: LayoutRectangle;
  readonly node: ReactNode;
}

/** The popup of one owner. A new owner gets a new scope, so nothing of the old one can show. */
class AutocompleteScope {
  live = false;
  readonly popup = createStore<Popup | null>(null);
  private latest: PopupRequest | null = null;

  constructor(
    private readonly host: RefObject<MeasurableView | null>,
    private readonly isOwned: () => boolean,
  ) {}

  isCurrent(request: PopupRequest): boolean {
    return this.live && this.latest === request && this.isOwned();
  }

  present(request: PopupRequest, geometry: Geometry): void {
    this.latest = request;
    // Refs are attached, and the scope goes live, only when the whole commit has finished.
    queueMicrotask(() => this.place(request, geometry));
  }

  release(request: PopupRequest): void {
    if (this.latest === request) this.clear();
  }

  clear(): void {
    this.latest = null;
    this.popup.set(null);
  }

  private place(request: PopupRequest, geometry: Geometry): void {
    const isCurrent = () => this.isCurrent(request);
    if (!isCurrent() || request.rows <= 0) return;
    measureAnchorIn(this.host.current, request.anchorRef.current, isCurrent, (host, anchor) => {
      const rect = placePopup({ ...request, ...geometry, host, anchor });
      if (!rect) return;
      this.popup.set({ request, geometry, rect, node: request.render(rect.height, isCurrent) });
    });
  }
}

interface NativeAutocompleteBridge {
  readonly scope: AutocompleteScope;
  readonly geometry: Geometry;
}

const BridgeContext = createContext<NativeAutocompleteBridge | null>(null);

export interface NativeAutocompleteHostProps {
  readonly children?: ReactNode;
  /** A change hides whatever was shown for the previous owner. */
  readonly ownerKey: unknown;
  readonly active: boolean;
  readonly isCurrentOwner: () => boolean;
  /** The keyboard's top edge in window coordinates; null while it is hidden. */
  readonly keyboardTop: number | null;
  readonly topInset?: number;
}

export function NativeAutocompleteHost(props: NativeAutocompleteHostProps): ReactElement {
  const { ownerKey, active, isCurrentOwner, keyboardTop, topInset = 0 } = props;
  const host = useRef<View>(null);
  const lastLayout = useRef("");
  const settleTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [settledLayouts, layoutSettled] = useReducer((count: number) => count + 1, 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each owner gets its own scope
  const scope = useMemo(
    () => new AutocompleteScope(host, () => active && isCurrentOwner()),
    [ownerKey, active, isCurrentOwner],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new bridge makes the portals present again
  const bridge = useMemo(
    () => ({ scope, geometry: { keyboardTop, topInset } }),
    [scope, keyboardTop, topInset, settledLayouts],
  );

  useLayoutEffect(() => {
    scope.live = true;
    return () => {
      scope.live = false;
      clearTimeout(settleTimer.current);
    };
  }, [scope]);

  function handleLayout(layout: LayoutRectangle): void {
    if (!scope.live || layoutKey(layout) === lastLayout.current) return;
    lastLayout.current = layoutKey(layout);
    scope.clear();
    clearTimeout(settleTimer.current);
    settleTimer.current = setTimeout(layoutSettled, LAYOUT_SETTLE_MS);
  }

  const popup = useStore(scope.popup);
  return (
    <View
      ref={host}
      collapsable={false}
      testID="native-autocomplete-host"
      onLayout={(event) => handleLayout(event.nativeEvent.layout)}
      style={styles.host}
    >
      <BridgeContext value={bridge}>{props.children}</BridgeContext>
      {popup?.geometry === bridge.geometry && scope.isCurrent(popup.request) && (
        <PopupLayer {...popup} />
      )}
    </View>
  );
}

function PopupLayer({ rect, node }: Popup): ReactElement {
  return (
    <View
      testID="native-autocomplete-layer"
      style={[StyleSheet.absoluteFill, styles.layer, agentPointerEventStyles.boxNone]}
    >
      <View
        testID="native-autocomplete-popup"
        style={[
          styles.popup,
          { left: rect.x, top: rect.y, width: rect.width, maxHeight: rect.height },
        ]}
      >
        {node}
      </View>
    </View>
  );
}

export interface NativeAutocompletePortalProps extends Omit<PopupRequest, "render"> {
  readonly children: PopupRenderer;
}

export function NativeAutocompletePortal(props: NativeAutocompletePortalProps): null {
  const { anchorRef, rows, horizontalInset, children } = props;
  const bridge = useContext(BridgeContext);
  const theme = useAgentUiTheme();

  useLayoutEffect(() => {
    if (!bridge) return;
    const render: PopupRenderer = (maxHeight, isCurrent) => (
      <AgentUiThemeProvider theme={theme}>{children(maxHeight, isCurrent)}</AgentUiThemeProvider>
    );
    const request = { anchorRef, rows, horizontalInset, render };
    bridge.scope.present(request, bridge.geometry);
    return () => bridge.scope.release(request);
  }, [bridge, anchorRef, rows, horizontalInset, children, theme]);

  if (!bridge) {
    throw new Error(
      "Native AgentInput autocomplete requires NativeAutocompleteHost at its full viewport boundary.",
    );
  }
  return null;
}

const styles = StyleSheet.create({
  // On a window that is too low for its screen, the composer at the bottom stays in reach.
  host: { flex: 1, justifyContent: "flex-end" },
  layer: { zIndex: 30 },
  popup: { position: "absolute" },
});
