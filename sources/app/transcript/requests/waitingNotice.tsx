/** Says that the agent waits for the user while none of its open requests is in sight. */
import type { AgentChatMessage, AgentChatRuntime } from "@zanvo/zoda/agentChat";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { type AnchorRectangle, measureInWindow } from "@zanvo/zoda/ui/controls/menus/windowPlace";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Button, ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, type RefObject, useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import { type RequestViews, TRANSCRIPT_MAX_WIDTH } from "../transcriptContext";
import { isOpenRequest, useOpenRequests } from "./openRequests";

/** On the phone, no event tells a row that scrolling, new output or the keyboard has moved it. */
const CHECK_MS = 250;
/** The height of a request's title. */
const LEAST_IN_SIGHT = 38;

export interface WaitingNoticeProps {
  readonly runtime: AgentChatRuntime;
  readonly sessionId: string;
  /** The part of the screen in which the transcript scrolls. */
  readonly frame: RefObject<View | null>;
  readonly requestViews: RequestViews;
  readonly onScrollTo: (messageId: string) => void;
  /** Called at short intervals while requests are open. Says whether one of them is in sight. */
  readonly onCheck: (isInSight: boolean) => void;
}

export function WaitingNotice({
  runtime,
  sessionId,
  frame,
  requestViews,
  onScrollTo,
  onCheck,
}: WaitingNoticeProps): ReactElement | null {
  const open = useOpenRequests(runtime, sessionId);
  const isWaiting = open.length > 0;
  const palette = useZodaTheme();
  const [isOutOfSight, setOutOfSight] = useState(false);
  /** "Show" disappears once a request is in sight, which then takes over the keyboard focus. */
  const passesFocus = useRef(false);

  const report = useLatest((request: View | undefined) => {
    onCheck(request !== undefined);
    // A request can lapse without any news.
    setOutOfSight(request === undefined && open.some(isOpenRequest));
    if (!request || !passesFocus.current) return;
    passesFocus.current = false;
    request.focus();
  });
  useEffect(() => {
    if (!isWaiting) return;
    let isCurrent = true;
    const timer = setInterval(async () => {
      const request = await findInSight(frame.current, [...requestViews]);
      if (isCurrent) report.current(request);
    }, CHECK_MS);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      setOutOfSight(false);
    };
  }, [isWaiting, frame, requestViews, report]);

  const [first] = open;
  if (!first || !isOutOfSight) return null;
  return (
    <View style={styles.place}>
      <View style={[styles.notice, { backgroundColor: palette.warnTint }]}>
        <ControlGlyph name="circle-question-mark" size={15} color={palette.warn} />
        <ControlText aria-live="polite" color={palette.text} style={styles.text}>
          {textFor(open)}
        </ControlText>
        <Button
          label="Show"
          size="sm"
          onPress={() => {
            passesFocus.current = true;
            onScrollTo(first.id);
          }}
        />
      </View>
    </View>
  );
}

function textFor(open: readonly AgentChatMessage[]): string {
  if (open.length > 1) return `${open.length} requests are waiting for you.`;
  return `The agent waits for your ${open[0]?.tool?.permission ? "permission" : "answer"}.`;
}

async function findInSight(
  frame: View | null,
  requests: readonly View[],
): Promise<View | undefined> {
  const [visible, ...places] = await Promise.all([frame, ...requests].map(placeOf));
  return requests.find((_, index) => {
    const place = places[index];
    return visible && place && overlap(visible, place) >= Math.min(LEAST_IN_SIGHT, place.height);
  });
}

function placeOf(view: View | null): Promise<AnchorRectangle | null> {
  return new Promise((resolve) => {
    if (view) measureInWindow(view, resolve);
    else resolve(null);
  });
}

function overlap(one: AnchorRectangle, other: AnchorRectangle): number {
  return Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
}

const styles = StyleSheet.create({
  place: {
    width: "100%",
    maxWidth: TRANSCRIPT_MAX_WIDTH,
    alignSelf: "center",
    paddingHorizontal: SPACING.sm,
    paddingTop: SPACING.xs,
    paddingBottom: SPACING.sm,
  },
  notice: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    padding: SPACING.xs,
    paddingLeft: SPACING.m,
    borderRadius: RADIUS.md,
  },
  text: { flex: 1, fontWeight: "600" },
});
