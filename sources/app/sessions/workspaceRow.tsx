import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { Button, ListRow, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { startSession, useLastStart, useOpenStart } from "./sessionStarts";

/** A workspace, and the button that starts a session in it. */
export function WorkspaceRow({ workspace }: { readonly workspace: Workspace }): ReactElement {
  const host = useZanvoZodaHost();
  const start = useLastStart(workspace.id);
  // The open screen reports its own failure.
  const failure = start === useOpenStart() ? null : start?.failure;
  return (
    <>
      <ListRow
        icon="folder"
        title={workspace.title}
        subtitle={workspace.cwd}
        subtitleLayout="stacked"
        action={
          <Button
            label="New"
            icon="plus"
            size="sm"
            accessibilityLabel={`New session in ${workspace.title}`}
            loading={start !== undefined && start.sessionId === null && start.failure === null}
            style={styles.button}
            onPress={() => startSession(host, workspace)}
          />
        }
      />
      {failure && (
        <Notice live tone="danger" title="The session could not be opened." detail={failure} />
      )}
    </>
  );
}

const styles = StyleSheet.create({ button: { marginRight: SPACING.sm } });
