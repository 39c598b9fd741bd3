/*
 * Offers what can be done with a session in a menu below an ellipsis button. The session's state
 * decides the entries: an archived one can be restored, one with an open turn can only be deleted,
 * and another can be archived. The chosen entry hands the session to the removal object from the
 * props, which does the work. Closing the menu only clears its place.
 */
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import { measureInWindow } from "@zanvo/zoda/ui/controls/menus/windowPlace";
import { CONTEXT_MENU_WIDTH, ContextMenu, IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useRef, useState } from "react";
import type { View } from "react-native";
import type { SessionRemoval } from "./useSessionRemoval";

export interface SessionMenuProps {
  readonly session: Session;
  readonly removal: SessionRemoval;
}

export function SessionMenu({ session, removal }: SessionMenuProps): ReactElement {
  const button = useRef<View>(null);
  // Doubles as the open state, with null for a closed menu. The menu's right edge meets that of
  // the button: a button at x 300 with a width of 40 puts the menu at 340 less CONTEXT_MENU_WIDTH.
  const [place, setPlace] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const archive = {
    id: "archive",
    label: "Archive",
    icon: "archive",
    aimedAt: session.id,
    onPress: () => removal.archive(session),
  };
  const restore = {
    id: "restore",
    label: "Restore",
    icon: "undo",
    onPress: () => removal.restore(session),
  };
  const remove = {
    id: "delete",
    label: "Delete…",
    icon: "trash-2",
    destructive: true,
    onPress: () => removal.askToDelete(session),
  };
  // Nobody would notice what an agent does or asks in an archived session.
  const moves = session.archived ? [restore] : hasOpenTurn(session) ? [] : [archive];
  return (
    <>
      <IconButton
        ref={button}
        icon="ellipsis"
        accessibilityLabel="Session menu"
        hasPopup="menu"
        expanded={place !== null}
        onPress={() =>
          measureInWindow(button.current, ({ x, y, width, height }) =>
            setPlace({ x: x + width - CONTEXT_MENU_WIDTH, y: y + height + SPACING.xs }),
          )
        }
      />
      <ContextMenu
        at={place}
        accessibilityLabel="Session menu"
        entries={[...moves, remove]}
        onClose={() => setPlace(null)}
      />
    </>
  );
}
