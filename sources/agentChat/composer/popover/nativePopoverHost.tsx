/** A region of a screen that shows one anchored popover at a time, without a system modal. */
import { useStore } from "@zanvo/zoda/lib/useStore";
import { onHardwareBack } from "@zanvo/zoda/platform/hardwareBack";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { panelFocusStyle, useDialogFocusBoundary } from "@zanvo/zoda/ui/overlays/overlayFocus";
import {
  type ComponentType,
  createContext,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { StyleSheet, Text, View } from "react-native";
import { agentPointerEventStyles } from "../../messages/pointerEventStyles";
import { ComposerButton } from "../composerPrimitives";
import { NativePopoverBridge, type PopoverPresentation } from "./popoverBridge";

/**
 * Links the host to the portals and back controls below it. A portal presents a request on the
 * bridge, the bridge's store makes the host render again, and the host lays a popover layer over
 * its children. That layer sends its layout and its dismissals back to the same bridge, which then
 * tells the portal why the popover ended. The value is null where no host is above.
 */
const BridgeContext = createContext<NativePopoverBridge | null>(null);

export function useNativePopoverScope(): NativePopoverBridge | null {
  return useContext(BridgeContext);
}

/**
 * A portal mounted where this is false presents nothing and reports no dismissal, so a caller that
 * needs a popover has to check first.
 */
export function useNativePopoverAvailable(): boolean {
  return useNativePopoverScope() !== null;
}

/** For a screen's own back control: the function returns true when it dismissed a popover. */
export function useDismissNativePopoverOnBack(): () => boolean {
  const bridge = useNativePopoverScope();
  // Without a host the optional call gives undefined, which becomes false, so the screen carries
  // on with its own back action.
  return useCallback(() => bridge?.dismissCurrent() ?? false, [bridge]);
}

export interface NativePopoverHostProps {
  readonly children?: ReactNode;
  /** A change of any of these four dismisses the popover with "owner". */
  readonly ownerKey: unknown;
  readonly scopeKey: unknown;
  /**
   * While this is false the bridge answers a new request with "owner" instead of showing it.
   */
  readonly active: boolean;
  /**
   * Asked again at each check, so ownership can end between renders. It must keep its identity
   * while the owner stays the same: a function created inline would make a new bridge on each
   * render and dismiss the open popover.
   */
  readonly isCurrentOwner: () => boolean;
  /** Bounds where popovers may go, for example inside the safe area. */
  readonly Viewport: ComponentType<{ readonly children?: ReactNode }>;
}

export function NativePopoverHost(props: NativePopoverHostProps): ReactElement {
  const { ownerKey, scopeKey, active, isCurrentOwner } = props;
  // Filled by the layer's dialog view. The bridge measures the trigger against it, so it is null
  // whenever no layer is mounted.
  const viewport = useRef<View>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each owner gets its own bridge
  const bridge = useMemo(
    () => new NativePopoverBridge(viewport, () => active && isCurrentOwner()),
    [ownerKey, scopeKey, active, isCurrentOwner],
  );
  // On an owner change React runs the old bridge's cleanup first, which dismisses its popover with
  // "owner", and only then makes the new bridge live.
  useLayoutEffect(() => bridge.activate(), [bridge]);
  // Has no dependency list on purpose: the source or the trigger can go stale without any value
  // here changing, so each commit has to check before it is painted.
  useLayoutEffect(() => bridge.dismissIfStale());
  // Runs after the commit that removed the layer, when the background can be reached again and the
  // trigger can take focus. The bridge clears its candidate on each call, so later renders do not
  // move the focus again.
  useEffect(() => bridge.restoreFocus());

  const presentation = useStore(bridge.presentation);
  // The store may still hold a request whose lease or owner has just ended. Checking during render
  // hides it at once, ahead of the layout effect that dismisses it.
  const visible = presentation !== null && bridge.isVisible(presentation.request);
  return (
    <BridgeContext value={bridge}>
      <View testID="native-popover-host" style={styles.fill}>
        <View
          testID="native-popover-background"
          collapsable={false}
          aria-hidden={visible}
          style={[styles.fill, visible && pointerEventStyles.none]}
        >
          {props.children}
        </View>
        {visible && (
          <PopoverLayer
            bridge={bridge}
            presentation={presentation}
            viewport={viewport}
            Viewport={props.Viewport}
          />
        )}
      </View>
    </BridgeContext>
  );
}

export const OwnedNativePopoverHost = NativePopoverHost;

interface PopoverLayerProps extends Pick<NativePopoverHostProps, "Viewport"> {
  readonly bridge: NativePopoverBridge;
  readonly presentation: PopoverPresentation;
  readonly viewport: RefObject<View | null>;
}

/**
 * The backdrop comes before the viewport, so the popover lies above it, while presses that miss
 * the popover's content reach the backdrop and dismiss with "outside".
 */
function PopoverLayer({ bridge, presentation, viewport, Viewport }: PopoverLayerProps) {
  // Kept in state because filling a ref causes no render: the focus boundary gets null on the
  // first render and the view on the next.
  const [panel, setPanel] = useState<View | null>(null);
  // Reports "back", one of the reasons after which the focus returns to the popover's owner.
  const dismiss = () => bridge.dismissCurrent();
  useDialogFocusBoundary({ visible: true, active: true, panel, dismiss });
  useEffect(() => onHardwareBack(() => bridge.dismissCurrent()), [bridge]);
  // React attaches refs before layout effects run, so the view is already there, and the extra
  // render comes before the first paint.
  useLayoutEffect(() => setPanel(viewport.current), [viewport]);

  return (
    <View
      testID="native-popover-layer"
      style={[StyleSheet.absoluteFill, agentPointerEventStyles.boxNone]}
    >
      <ControlPressable
        testID="composer-settings-backdrop"
        role="button"
        aria-label="Dismiss selector"
        tabIndex={-1}
        onPress={() => bridge.dismiss(presentation.request, "outside")}
        style={StyleSheet.absoluteFill}
      />
      <Viewport>
        <View
          ref={viewport}
          collapsable={false}
          testID="native-popover-viewport"
          role="dialog"
          aria-label="Selector"
          aria-modal
          tabIndex={-1}
          onLayout={(event) => bridge.viewportLaidOut(event.nativeEvent.layout)}
          style={[styles.fill, panelFocusStyle, agentPointerEventStyles.boxNone]}
        >
          <PopoverContent key={presentation.id} bridge={bridge} presentation={presentation} />
        </View>
      </Viewport>
    </View>
  );
}

/** Until the content can be placed, a Close control keeps the user from being trapped. */
function PopoverContent({
  bridge,
  presentation,
}: Pick<PopoverLayerProps, "bridge" | "presentation">) {
  // Geometry is null until the first measurement and again after each invalidation. A renderer
  // that returns null also leads to the Close control.
  const { request, geometry } = presentation;
  // The theme travels with the request, so the Close label follows the portal's theme rather than
  // the one around the host.
  const { theme, render } = request;
  return (
    (geometry && render(bridge.renderArgs(request, geometry))) || (
      <ComposerButton
        testID="native-popover-pending-close"
        label="Close selector"
        onPress={() => bridge.dismiss(request, "close")}
        style={styles.pendingClose}
      >
        <Text style={[theme.typography.body, { color: theme.colors.text }]}>Close</Text>
      </ComposerButton>
    )
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  pendingClose: { alignSelf: "flex-end", minWidth: 44, minHeight: 44, paddingHorizontal: 12 },
});
