import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { useLayoutEffect, useMemo, useRef } from "react";
import { AgentUiThemeProvider, useAgentUiTheme } from "../../runtime/agentUiTheme";
import { useNativePopoverScope } from "./nativePopoverHost";
import type { PopoverRenderer, PopoverRequest } from "./popoverBridge";

export interface NativePopoverPortalProps
  extends Omit<PopoverRequest, "lease" | "content" | "theme"> {
  /** A change has the trigger measured again. */
  readonly geometryKey?: unknown;
}

/**
 * Presents a popover in the nearest host while it is mounted. The trigger and `sourceIsCurrent`
 * must keep their identity for one activation, or the popover is dismissed with "owner".
 */
export function NativePopoverPortal(props: NativePopoverPortalProps): null {
  const { trigger, sourceIsCurrent, activation, geometryKey, render } = props;
  const bridge = useNativePopoverScope();
  const theme = useAgentUiTheme();
  const latest = useLatest({ ...props, theme });
  const presented = useRef<PopoverRequest | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: captured once for each activation
  const opened = useMemo(() => ({ bridge, trigger, sourceIsCurrent, activation }), [activation]);

  useLayoutEffect(() => {
    if (!bridge) return;
    if (
      bridge !== opened.bridge ||
      trigger !== opened.trigger ||
      sourceIsCurrent !== opened.sourceIsCurrent
    ) {
      latest.current.onDismiss("owner");
      return;
    }
    const request: PopoverRequest = {
      activation: opened.activation,
      lease: { live: true },
      trigger,
      sourceIsCurrent,
      onDismiss: (reason) => latest.current.onDismiss(reason),
      onRestoreFocus: () => latest.current.onRestoreFocus(),
      content: {},
      theme: latest.current.theme,
      render: () => null,
    };
    presented.current = request;
    bridge.present(request);
    return () => {
      presented.current = null;
      request.lease.live = false;
      bridge.release(request);
    };
  }, [bridge, opened, trigger, sourceIsCurrent, latest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key means that the trigger moved
  useLayoutEffect(() => {
    if (presented.current) bridge?.invalidate(presented.current);
  }, [activation, geometryKey]);

  useLayoutEffect(() => {
    if (!presented.current) return;
    const renderThemed: PopoverRenderer = (args) => {
      const content = render(args);
      return content && <AgentUiThemeProvider theme={theme}>{content}</AgentUiThemeProvider>;
    };
    bridge?.update(presented.current, {}, renderThemed, theme);
  });

  return null;
}
