import type { Workspace } from "@zanvo/zoda/records/workspace";
import { Button, ListRow, Notice } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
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
            onPress={start}
          />
        }
      />
      {failure !== null && <Notice live tone="danger" title={failure} />}
    </>
  );
}
