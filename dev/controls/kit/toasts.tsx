/*
 * Shows toasts in the default layout and then as cards, across the same five tones. The samples
 * differ in which optional parts they pass: a detail, an action, a dismissal, a press on the whole
 * card or a progress element. The handlers are the shared press function, and no sample removes
 * its toast here.
 */
import { Toast } from "@zanvo/zoda/ui/controls/uiKit";
import { View } from "react-native";
import { type ControlFamily, press } from "../family";

/**
 * The card warning has a long title and detail on purpose, to show how the layout copes with them.
 * Progress takes any element; the one given is a plain bar fixed at 60% width, so it does not
 * move.
 */
export const toasts: ControlFamily = {
  title: "Toast",
  width: 400,
  states: {
    Neutral: <Toast title="Copied" />,
    Info: <Toast tone="info" title="Session started" detail="on Studio" />,
    Success: <Toast tone="success" title="Saved" onDismiss={press} />,
    Warning: <Toast tone="warn" title="Connection is slow" actionLabel="Retry" onAction={press} />,
    Danger: (
      <Toast
        tone="danger"
        title="Could not send"
        detail="The computer did not answer in time"
        actionLabel="Retry"
        onAction={press}
        onDismiss={press}
      />
    ),
    "Card, neutral": <Toast layout="card" title="Copied" />,
    "Card, info": <Toast layout="card" tone="info" title="Session started" detail="on Studio" />,
    "Card, success": (
      <Toast layout="card" tone="success" title="Run finished" onPress={press} onDismiss={press} />
    ),
    "Card, warning": (
      <Toast
        layout="card"
        tone="warn"
        title="The agent waits for your answer to a rather long question"
        detail="It wants to run a command that changes files outside of its workspace. Allow it once, or for the whole session."
        actionLabel="Answer"
        onAction={press}
        onDismiss={press}
      />
    ),
    "Card, danger, with progress": (
      <Toast
        layout="card"
        tone="danger"
        title="Run failed"
        detail="Exit code 1"
        onDismiss={press}
        progress={<View style={{ width: "60%", height: 2, backgroundColor: "#E5655B" }} />}
      />
    ),
  },
};
