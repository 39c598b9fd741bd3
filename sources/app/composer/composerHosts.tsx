/** The layers in which a screen's composer shows its suggestions and its pickers. */
import {
  computeChromePickerLayout,
  type MultiTextInputHandle,
  NativeAutocompleteHost,
  type NativeChromePickerAdapter,
  NativePopoverHost,
  NativePopoverPortal,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { useKeyboardHeight } from "@zanvo/zoda/platform/keyboard";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { useWindowInsets } from "@zanvo/zoda/ui/overlays/windowInsets";
import { type ReactElement, type ReactNode, useRef } from "react";
import { StyleSheet, View } from "react-native";
import { ComposerInputContext } from "./composerInput";

/** Only the screen that is shown is mounted, so whatever is mounted is current. */
const whileMounted = (): boolean => true;

export interface ComposerHostsProps {
  /** What the screen shows, such as its session's id. A change closes whatever is open. */
  readonly ownerKey: unknown;
  readonly children?: ReactNode;
}

/** Fills its parent. Put it around the whole screen that holds a `SessionComposer`. */
export function ComposerHosts({ ownerKey, children }: ComposerHostsProps): ReactElement {
  const { height } = useWindowSize();
  const keyboardHeight = useKeyboardHeight();
  const { top } = useWindowInsets();
  // A browser's window already ends above its keyboard.
  const keyboardTop = isNativeBuild && keyboardHeight > 0 ? height - keyboardHeight : null;
  const input = useRef<MultiTextInputHandle>(null);
  const owner = { ownerKey, active: true, isCurrentOwner: whileMounted };
  return (
    <NativePopoverHost {...owner} scopeKey={null} Viewport={SafeViewport}>
      <NativeAutocompleteHost {...owner} keyboardTop={keyboardTop} topInset={top}>
        <ComposerInputContext value={input}>{children}</ComposerInputContext>
      </NativeAutocompleteHost>
    </NativePopoverHost>
  );
}

function SafeViewport({ children }: { readonly children?: ReactNode }): ReactElement {
  const { top, left, right } = useWindowInsets();
  return (
    <View style={[styles.viewport, pointerEventStyles.boxNone, { top, left, right }]}>
      {children}
    </View>
  );
}

/** Presents the reasoning and permission pickers in the popover host of `ComposerHosts`. */
export const popoverPickerAdapter: NativeChromePickerAdapter = {
  render: (request) =>
    request.trigger && (
      <NativePopoverPortal
        trigger={request.trigger}
        activation={request.activation}
        geometryKey={request.geometryKey}
        sourceIsCurrent={whileMounted}
        onDismiss={request.closeActivation}
        onRestoreFocus={request.restoreInputFocus}
        render={({ anchorLocal, viewportSize, isCurrent, dismiss }) =>
          request.renderBody(
            computeChromePickerLayout({
              target: request.target,
              anchor: anchorLocal,
              screenWidth: viewportSize.width,
              screenHeight: viewportSize.height,
            }),
            (choice) => {
              if (!isCurrent()) return;
              dismiss("selection");
              choice();
            },
            () => dismiss("close"),
          )
        }
      />
    ),
};

const styles = StyleSheet.create({
  viewport: { position: "absolute", bottom: 0 },
});
