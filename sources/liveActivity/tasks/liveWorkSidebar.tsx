/*
 * Renders the planned work of one project or of all projects, as full rows or as icons. The
 * section passes its focus to the shared tasks, picks the loaded work by project, and turns each
 * snapshot and its features into a tree with one row per root. Failures and work are looked up
 * separately, so the retry link can stand above rows that loaded earlier. Only the full layout
 * without rows falls back to a loading or empty note.
 */
import { Button, LoadingState } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { LiveWorkIconRow, LiveWorkRow, type OpenWorkItem } from "./liveWorkRows";
import { liveWorkSidebarTree } from "./liveWorkTree";
import { useSharedSidebarIconsOnly } from "./sidebarDisplay";
import { hasProjectError, workOfProject } from "./suiteTaskHooks";
import { useFocusedSuiteTasks } from "./suiteTasksContext";

export interface IntelligenceLiveWorkSidebarProps {
  /** Null loads and shows every project. Without it, the section shows what other readers have loaded. */
  readonly projectId?: string | null;
  /** While true, the section loads nothing. */
  readonly focusPending?: boolean;
  readonly onOpen: OpenWorkItem;
  /** The rows of other work items are no buttons. Without it, every row opens its item. */
  readonly canOpen?: (workItemId: string) => boolean;
}

/** Shows planned and running project work as a tree. It needs an enabled `SuiteTasksProvider`. */
export function IntelligenceLiveWorkSidebar({
  projectId,
  focusPending = false,
  onOpen,
  canOpen,
}: IntelligenceLiveWorkSidebarProps): ReactElement | null {
  // Undefined asks for no load while null asks for every project, so a pending focus must not
  // become null. Only the focus changes here: the rows below are still picked by `projectId`, so
  // work that is already loaded shows even while the focus is pending.
  const tasks = useFocusedSuiteTasks(focusPending ? undefined : projectId);
  const iconsOnly = useSharedSidebarIconsOnly();
  if (!tasks?.enabled) return null;

  const { accountId, expanded, toggle } = tasks;
  const failed = hasProjectError(tasks, projectId);
  const rows = workOfProject(tasks, projectId).flatMap(({ project, snapshot, features }) =>
    liveWorkSidebarTree(snapshot, features, accountId ?? "", project.id).map((node) => {
      // Node keys are unique within one project only. The project id keeps two trees apart in the
      // shared list, as in `p1:work_item:a` and `p2:work_item:a`.
      const key = `${project.id}:${node.key}`;
      const row = { node, project, onOpen, canOpen };
      if (iconsOnly) return <LiveWorkIconRow key={key} {...row} />;
      return (
        <LiveWorkRow
          key={key}
          {...row}
          depth={0}
          showsProject={!projectId}
          expanded={expanded}
          toggle={toggle}
        />
      );
    }),
  );
  return (
    <View testID="pi-live-work-sidebar">
      {failed && (
        <View style={styles.retry}>
          <Button
            variant="link"
            size="xs"
            label="Retry tasks"
            accessibilityLabel="Retry tasks"
            onPress={() => void tasks.reload()}
          />
        </View>
      )}
      {rows}
      {!iconsOnly && rows.length === 0 && <Footer loaded={tasks.loaded} failed={failed} />}
    </View>
  );
}

/**
 * Until `loaded` is true the loading state shows, even after a failure. Only then does `failed`
 * choose between the error and the empty text.
 */
function Footer({
  loaded,
  failed,
}: {
  readonly loaded: boolean;
  readonly failed: boolean;
}): ReactElement {
  const { muted } = useZodaTheme();
  return (
    <View style={styles.note}>
      {loaded ? (
        <Text style={[styles.footer, { color: muted }]}>
          {failed ? "Tasks could not be loaded" : "No planned work yet"}
        </Text>
      ) : (
        <LoadingState label="Loading tasks…" />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  retry: { alignItems: "flex-start" },
  note: { alignItems: "flex-start", paddingHorizontal: SPACING.md, paddingVertical: SPACING.s },
  footer: { ...Typography.default(), fontSize: 10 },
});
