import { clamp } from "@zanvo/zoda/lib/numbers";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { useState } from "react";
import { MULTI_TEXT_INPUT_LINE_HEIGHT } from "../shared/multiTextInput";
import type { AgentInputProps } from "./composerTypes";

export const INPUT_PADDING = 8;
export const MAX_INPUT_HEIGHT = 120;
const MAX_EXPANDED_INPUT_HEIGHT = 360;
const MAX_PHONE_WIDTH = 700;
const MAX_UNEXPANDABLE_LENGTH = 160;
const ONE_LINE_HEIGHT = MULTI_TEXT_INPUT_LINE_HEIGHT + 2 * INPUT_PADDING;
const MAX_ONE_LINE_HEIGHT = ONE_LINE_HEIGHT + Math.round(MULTI_TEXT_INPUT_LINE_HEIGHT / 2);

export type Arrangement = ReturnType<typeof useArrangement>;

/** How the composer arranges its pieces for its layout, its width and the text in it. */
export function useArrangement(props: AgentInputProps, isInUse: boolean) {
  const { value, containerWidth = 0 } = props;
  const window = useWindowSize();
  const [contentHeight, setContentHeight] = useState(ONE_LINE_HEIGHT);
  const [focused, setFocused] = useState(false);
  const [expanded, setExpanded] = useState(false);
  const hasLineBreak = value.includes("\n");

  // Stacking widens the input, so the text may fit one line again: only emptying it unstacks.
  const [wasMultiLine, setMultiLine] = useState(false);
  const multiLine =
    value !== "" && (wasMultiLine || hasLineBreak || contentHeight > MAX_ONE_LINE_HEIGHT);
  if (multiLine !== wasMultiLine) setMultiLine(multiLine);

  const compact = props.layout === "compact";
  const welcome = props.layout === "welcome";
  const width = containerWidth > 0 ? containerWidth : window.width;
  const isLong =
    hasLineBreak || value.length > MAX_UNEXPANDABLE_LENGTH || contentHeight >= MAX_INPUT_HEIGHT;
  return {
    width,
    wide: width > MAX_PHONE_WIDTH,
    compact,
    welcome,
    compactActive: compact && (focused || isInUse || Boolean(props.keepExpanded)),
    /** The buttons stand in a row of their own under the input. */
    stacked: multiLine && !compact && !welcome,
    expandable: compact && (expanded || isLong),
    expanded,
    // In a low window, as at a high zoom, the buttons around the input have to stay in sight.
    maxInputHeight:
      compact && expanded
        ? MAX_EXPANDED_INPUT_HEIGHT
        : clamp(Math.floor(window.height / 5), ONE_LINE_HEIGHT, MAX_INPUT_HEIGHT),
    toggleExpanded: () => setExpanded(!expanded),
    setContentHeight,
    setFocused,
  };
}
