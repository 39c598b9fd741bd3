/*
 * Shows notices in their tones, then the empty and loading states that stand in for content. The
 * notices differ mainly in tone, and the empty states spread one shared set of props and override
 * what the case needs. The loading examples pick their stage through time limits and not through
 * state.
 */
import type { ControlNoticeProps } from "@zanvo/zoda/ui/controls/feedback/notices";
import {
  Button,
  EmptyState,
  LoadingState,
  Notice,
  UnifiedLookScope,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * Takes the tone type from the component's props, so a tone the component does not accept fails to
 * compile.
 */
function notice(tone: ControlNoticeProps["tone"]): ReactElement {
  return (
    <Notice
      tone={tone}
      title="The server's key has changed."
      detail="Compare it with the one on your computer before you go on."
    />
  );
}

/**
 * The wording and the handler are the base for all the empty states. Props written after the
 * spread win, so a page preset can change title and actionLabel while detail and onAction carry
 * over.
 */
const empty = {
  title: "No sessions yet",
  detail: "Start one, and it shows up here and on your other devices.",
  actionLabel: "New session",
  onAction: press,
} as const;

/** Show immediately, and never switch to the "slow" text while someone is looking. */
const loading = { revealAfterMs: 0, slowAfterMs: 3_600_000 };

/**
 * The loading stages are reached through delays. Loading uses the shared limits, where the slow
 * text would take an hour (3,600,000 ms) to appear. "Loading for long" sets slowAfterMs to 0 and
 * "Loading took too long" sets timeoutMs to 0, so their stage is due at once without a wait. Info
 * is built by the same call inside and outside the unified look, for a direct comparison.
 */
export const notices: ControlFamily = {
  title: "Notices, empty and loading states",
  width: 400,
  states: {
    Info: notice("info"),
    Neutral: notice("neutral"),
    Success: notice("success"),
    Warning: notice("warning"),
    Danger: notice("danger"),
    "With actions": (
      <Notice
        tone="warning"
        title="The backup is three weeks old."
        action={
          <>
            <Button label="Back up now" variant="primary" onPress={press} />
            <Button label="Later" variant="ghost" onPress={press} />
          </>
        }
      />
    ),
    "In the unified look": <UnifiedLookScope>{notice("info")}</UnifiedLookScope>,
    "Nothing to show": <EmptyState {...empty} />,
    "Nothing to show, in a card": <EmptyState {...empty} card icon="bell" />,
    "Main action disabled": (
      <EmptyState
        {...empty}
        actionDisabled
        actionDisabledHint="Your computer is offline."
        secondaryActions={[
          { label: "Check again", onPress: press },
          { label: "Learn more", onPress: press },
        ]}
      />
    ),
    "Page without content": <EmptyState {...empty} preset="empty" />,
    "Page that failed": (
      <EmptyState {...empty} preset="error" title="Could not load" actionLabel="Retry" />
    ),
    "Page without a connection": (
      <EmptyState {...empty} preset="offline" title="You are offline" actionLabel="Retry" />
    ),
    "Page without access": (
      <EmptyState
        {...empty}
        preset="noAccess"
        title="Not shared with you"
        actionLabel="Ask for access"
      />
    ),
    Loading: <LoadingState {...loading} label="Loading sessions" />,
    "Loading for long": <LoadingState revealAfterMs={0} slowAfterMs={0} />,
    "Loading took too long": <LoadingState revealAfterMs={0} timeoutMs={0} onRetry={press} />,
    "Loading lines": <LoadingState {...loading} variant="lines" count={4} />,
  },
};
