/*
 * Draws the list row of one workspace: its title, the place it runs in, and a New button that
 * calls startSession for it. The start that useLastStart returns for the workspace's id drives the
 * rest. While it has neither a session id nor a failure the button shows as loading, and a failure
 * puts a notice under the row, unless that start is also the open one.
 */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { Button, ListRow, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { useRunningPlace } from "./runningPlace";
import { startSession, useLastStart, useOpenStart } from "./sessionStarts";

export interface WorkspaceRowProps {
  readonly workspace: Workspace;
  /** Another workspace has the same title. */
  readonly hasNamesake: boolean;
}

/** A workspace, and the button that starts a session in it. */
export function WorkspaceRow({ workspace, hasNamesake }: WorkspaceRowProps): ReactElement {
  // The place is the subtitle, and with a namesake it also joins the button's accessibility label,
  // as two buttons would otherwise read the same aloud.
  const place = useRunningPlace(workspace);
  const host = useZanvoZodaHost();
  const start = useLastStart(workspace.id);
  // The open screen reports its own failure.
  const failure = start === useOpenStart() ? null : start?.failure;
  return (
    <>
      <ListRow
        icon="folder"
        title={workspace.title}
        subtitle={place}
        subtitleLayout="stacked"
        subtitleNumberOfLines={0}
        action={
          <Button
            label="New"
            icon="plus"
            size="sm"
            accessibilityLabel={`New session in ${workspace.title}${hasNamesake ? `, ${place}` : ""}`}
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
