/*
 * Collects the unsent message and the unsent replies to requests of one session, and shows them as
 * one selectable block. It renders nothing when there is no such text, so a parent can include it
 * without checking first.
 */
import { trimWritten } from "@zanvo/zoda/drafts/writtenText";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useMemo } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { sessionDraft } from "../composer/openDraft";
import { useComposerDraft } from "../composer/useComposerDraft";
import { unsentReplies } from "../transcript/requests/unsentReplies";

/** What the user was writing in a session that another window or device has deleted, to copy it. */
export function UnsentText({
  account,
  sessionId,
}: {
  readonly account: RequestIdentity;
  readonly sessionId: string;
}): ReactElement | null {
  const palette = useZodaTheme();
  // The same account and session give `useComposerDraft` the same draft object at each render.
  const draft = useMemo(() => sessionDraft(account, sessionId), [account, sessionId]);
  const { text } = useComposerDraft(draft);
  // The message comes before the replies. Empty entries are dropped before joining: an empty
  // message and one reply give just the reply, without a blank line above it.
  const texts = [trimWritten(text), ...unsentReplies(account, sessionId)].filter(Boolean);
  if (texts.length === 0) return null;
  return (
    <View style={styles.unsent}>
      <ControlText color={palette.muted}>What you had not sent yet:</ControlText>
      <ScrollView
        tabIndex={0}
        style={[
          styles.text,
          { borderColor: palette.borderStrong, backgroundColor: palette.editorSurface },
        ]}
      >
        <ControlText selectable color={palette.text} style={styles.lines}>
          {texts.join("\n\n")}
        </ControlText>
      </ScrollView>
    </View>
  );
}

/**
 * The box grows with its text up to a height of 200 and scrolls beyond that.
 */
const styles = StyleSheet.create({
  unsent: { width: "100%", maxWidth: 420, gap: SPACING.s, padding: SPACING.m },
  text: { maxHeight: 200, flexGrow: 0, borderWidth: 1, borderRadius: RADIUS.card - 2 },
  lines: { padding: SPACING.md },
});
