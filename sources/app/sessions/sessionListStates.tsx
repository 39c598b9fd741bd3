/** What the session list shows while it is loading or empty, or could not be read. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useResourceLoadState } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { ResourceLoadState } from "@zanvo/zoda/records/storeSnapshot";
import { Button, EmptyLine, LoadingState, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useState } from "react";
import { StyleSheet, View } from "react-native";

/**
 * Stays from the first error until the list has loaded, through the attempts between. The button
 * shows progress whenever the status is not "error", so an attempt that began by itself looks the
 * same as one that was pressed for.
 */
export function ListFailure(): ReactElement | null {
  const { sessions } = useZanvoZodaHost();
  const { status } = useResourceLoadState("sessions");
  const hasFailed = useFailureUntilReady(status);
  if (!hasFailed) return null;
  return (
    <View style={styles.failure}>
      <Notice
        live
        tone="warning"
        title="The sessions could not be loaded."
        action={
          <Button
            label="Try again"
            size="sm"
            loading={status !== "error"}
            onPress={() => quietly(sessions.refreshSessions)}
          />
        }
      />
    </View>
  );
}

/**
 * Says nothing after an error, which ListFailure reports, nor below a complete list with rows. An
 * incomplete list shows the loading line even under its rows. An empty, complete one shows a
 * sentence once the status is "ready" or "refreshing", and the loading line before that.
 */
export function ListFoot({
  isEmpty,
  isIncomplete,
  hasArchive,
}: {
  readonly isEmpty: boolean;
  readonly isIncomplete: boolean;
  readonly hasArchive: boolean;
}): ReactElement | null {
  const { status } = useResourceLoadState("sessions");
  if (status === "error" || !(isEmpty || isIncomplete)) return null;
  if (!isIncomplete && (status === "ready" || status === "refreshing"))
    return <EmptySection text={hasArchive ? "All sessions are archived." : "No sessions yet."} />;
  return (
    <View style={styles.loading}>
      <LoadingState label="Loading sessions…" />
    </View>
  );
}

export function EmptySection({ text }: { readonly text: string }): ReactElement {
  return (
    <View style={styles.inset}>
      <EmptyLine>{text}</EmptyLine>
    </View>
  );
}

/** A failed list is read again by itself, and its notice must not come and go with each attempt. */
function useFailureUntilReady(status: ResourceLoadState["status"]): boolean {
  // Remembers the failure across renders, because "loading" alone does not tell a first attempt
  // from a repeated one. The statuses loading, error, loading, ready give false, true, true,
  // false. Setting the state while rendering makes React render again at once, and the comparison
  // keeps that from going on forever.
  const [hasFailed, setHasFailed] = useState(false);
  const failsNow = status === "error" || (hasFailed && status === "loading");
  if (failsNow !== hasFailed) setHasFailed(failsNow);
  return failsNow;
}

const styles = StyleSheet.create({
  loading: { padding: SPACING.sm },
  failure: { marginVertical: SPACING.xs },
  inset: { paddingHorizontal: SPACING.sm },
});
