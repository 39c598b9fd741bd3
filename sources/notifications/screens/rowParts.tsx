/** What the full and the single-line form of a notification row share. */
import { visibleText } from "@zanvo/zoda/lib/visibleText";
import { Button, RoundIconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { labelColor } from "@zanvo/zoda/ui/theme/palettes";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ComponentProps, ReactElement } from "react";
import { Text } from "react-native";
import type { ActionableNotificationAction } from "../actionable/items/itemTypes";
import { responseLabel } from "./rowText";
import type { NotificationRowModel } from "./useNotificationRow";

export interface RowProps {
  readonly row: NotificationRowModel;
}

/**
 * Marking as read and deleting need a reachable source, while opening needs only a route, so a row
 * whose source is unavailable can still show Open alone.
 */
export function RowControls({ row }: RowProps): ReactElement {
  const { label } = row.text;
  // True for a running read as well as a running deletion, because both go through one guard in
  // useNotificationRow that ignores a second operation. Open is blocked only by a deletion.
  const isChanging = row.change !== null;
  return (
    <>
      {row.isUnread && row.sourceAvailable && (
        <RoundIconButton
          icon="check"
          variant="ghost"
          title="Mark as read"
          accessibilityLabel={`Mark as read · ${label}`}
          disabled={isChanging}
          onPress={row.markRead}
        />
      )}
      {row.canOpen && (
        <RoundIconButton
          icon="external-link-alt"
          variant="ghost"
          title="Open"
          accessibilityLabel={`Open ${label}`}
          disabled={row.change === "deleting"}
          onPress={() => void row.openNotification()}
        />
      )}
      {row.sourceAvailable && (
        <RoundIconButton
          icon="trash"
          variant="ghost"
          title="Delete notification"
          accessibilityLabel={`Delete notification · ${label}`}
          disabled={isChanging}
          aimedAt={row.aimedAt}
          onPress={row.remove}
        />
      )}
    </>
  );
}

interface AnswerButtonProps
  extends RowProps,
    Pick<ComponentProps<typeof Button>, "label" | "variant" | "size" | "wrapsLabel" | "style"> {
  readonly action: ActionableNotificationAction;
}

/**
 * The look is spread first, so that the props written after it win. While one answer is being
 * sent, canAnswer is false for the whole row: the other answers are disabled too, but only the
 * pressed one shows progress.
 */
export function AnswerButton({ row, action, label, ...look }: AnswerButtonProps): ReactElement {
  // With no answer on its way sendingActionId is null and matches no action.
  const isSending = row.sendingActionId === action.id;
  // A shorter text would move the buttons below.
  const keepsLabel = look.wrapsLabel === true;
  return (
    <Button
      {...look}
      label={isSending && !keepsLabel ? "Sending…" : visibleText(label)}
      loading={isSending && keepsLabel}
      accessibilityLabel={`${responseLabel(action)} ${row.item.title}`}
      disabled={!row.canAnswer}
      aimedAt={row.aimedAt}
      onPress={() => row.answer(action.id)}
    />
  );
}

/**
 * The text comes ready from rowText, where a bare "5m" has become "5m ago" and other forms stay
 * unchanged.
 */
export function RowAge({ row }: RowProps): ReactElement {
  const { muted } = useZodaTheme();
  return <Text style={[Typography.text(11), { color: muted }]}>{row.text.age}</Text>;
}

export function RowError({ row }: RowProps): ReactElement | null {
  const palette = useZodaTheme();
  // Null and an empty string both render nothing, so no empty alert is announced.
  if (!row.error) return null;
  return (
    <Text
      role="alert"
      style={[Typography.text(12), { color: labelColor(palette, palette.danger) }]}
    >
      {row.error}
    </Text>
  );
}
