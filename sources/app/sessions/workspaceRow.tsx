import type { Workspace } from "@zanvo/zoda/records/workspace";
import { Button, ListRow, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { useStartSession } from "./useStartSession";

/** A workspace, and the button that starts a session in it. */
export function WorkspaceRow({ workspace }: { readonly workspace: Workspace }): ReactElement {
  const { isStarting, failure, start } = useStartSession(workspace);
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
            loading={isStarting}
            style={styles.button}
            onPress={start}
          />
        }
      />
      {failure !== null && (
        <Notice live tone="danger" title="The session could not be opened." detail={failure} />
      )}
    </>
  );
}

const styles = StyleSheet.create({ button: { marginRight: SPACING.sm } });
