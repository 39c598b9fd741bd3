/** The buttons of the extension actions in one placement. */
import { createLog } from "@zanvo/zoda/lib/log";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { type ReactElement, useMemo, useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useExtensionState } from "../state/extensionStore";
import type { PlatformExtensionState } from "../state/stateTypes";
import { invokeInstalledSurfaceAction } from "./actionInvocation";
import { type PlacementAction, resolvePlacementActions } from "./placementActions";
import { getSupportedExtensionPlacement } from "./placementRegistry";

const log = createLog("extensions");

export interface ExtensionActionPlacementProps {
  readonly placement: string;
  /** Shows only this extension's actions. */
  readonly packageId?: string;
  readonly sessionId?: string;
  readonly projectId?: string;
  readonly eventId?: string;
}

/**
 * Only this wrapper reads the store; the row takes its state as a prop and so can also be drawn
 * over another one.
 */
export function ExtensionActionPlacement(props: ExtensionActionPlacementProps): ReactElement {
  return <ExtensionActionRow {...props} state={useExtensionState()} />;
}

/** The placement over a given state. Renders nothing when there is no action to show. */
export function ExtensionActionRow({
  state,
  placement,
  packageId,
  sessionId,
  projectId,
  eventId,
}: ExtensionActionPlacementProps & {
  readonly state: PlatformExtensionState;
}): ReactElement | null {
  const { danger } = useZodaTheme();
  // One phase covers the whole row: while any action runs, all its buttons are disabled, and a
  // failure does not tell which action it was.
  const [phase, setPhase] = useState<"idle" | "busy" | "failed">("idle");
  // The buttons are disabled only from the next render on.
  const isRunning = useRef(false);
  // An unknown or planned placement has no limits here and so shows nothing. For
  // "zoda.message.footer" the limits give at most 4 actions with labels of up to 32 bytes. The
  // memo spares the filtering and sorting when only the phase changes.
  const actions = useMemo(() => {
    const limits = getSupportedExtensionPlacement(placement)?.limits;
    if (!limits) return [];
    return resolvePlacementActions(
      state,
      placement,
      limits.maxItems,
      limits.maxLabelBytes,
      packageId,
    );
  }, [state, placement, packageId]);

  // The ref is checked and set before the first `await`, so a second press in the same tick
  // returns at once. Errors are caught inside, which is why `onPress` can discard the promise.
  async function invoke({ extensionId, id }: PlacementAction): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setPhase("busy");
    try {
      // The list allows just the pressed action, so the check that remains is whether `state` has
      // it installed. The event id is the only value sent as payload, for example `{ eventId: "n1"
      // }`; an empty one is left out.
      await invokeInstalledSurfaceAction({
        state,
        packageId: extensionId,
        actionId: id,
        allowedActions: [{ kind: "action", id }],
        context: { sessionId, projectId },
        payload: eventId ? { eventId } : {},
      });
      setPhase("idle");
    } catch (error) {
      log.warn("An extension action failed.", error);
      setPhase("failed");
    } finally {
      // Runs after a failure too; otherwise the row would ignore every later press.
      isRunning.current = false;
    }
  }

  // This return must stay below the hooks: React needs the same hooks on each render, also when
  // actions appear later.
  if (actions.length === 0) return null;
  return (
    <View
      testID={`extension-action-placement-${placement}`}
      role="group"
      aria-label="Extension actions"
      style={styles.row}
    >
      {actions.map((action, index) => (
        <Button
          // biome-ignore lint/suspicious/noArrayIndexKey: a manifest may list one action id twice.
          key={`${action.extensionId}:${action.id}:${index}`}
          testID={`extension-action-${action.extensionId}-${action.id}`}
          label={action.label}
          variant="secondary"
          size="sm"
          disabled={phase === "busy"}
          onPress={() => void invoke(action)}
          style={styles.button}
        />
      ))}
      {phase === "failed" && (
        <Text role="alert" style={[Typography.text(11), { color: danger }]}>
          Extension action failed.
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    flexShrink: 1,
    minWidth: 0,
    gap: 4,
  },
  button: { maxWidth: 220 },
});
