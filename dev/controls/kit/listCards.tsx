/*
 * Shows list cards with the toolbar above them, the unfolding card and the cards that can be
 * reordered. Nearly all of it goes through one helper that fills in common props and lets the
 * caller override them. Held keeps the open state of the card that unfolds.
 */
import type { ListCardProps } from "@zanvo/zoda/ui/controls/lists/listCard";
import {
  Badge,
  Button,
  Field,
  ListCard,
  ListToolbar,
  PriorityActions,
  SearchInput,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, Held, press } from "../family";

/**
 * The spread comes last, so a caller's prop replaces the default, onPress included. The title
 * doubles as the React key, so titles within one array must differ.
 */
function card(title: string, props: Partial<ListCardProps> = {}): ReactElement {
  return (
    <ListCard
      key={title}
      title={title}
      subtitle="Answers within a minute"
      icon="server"
      onPress={press}
      {...props}
    />
  );
}

/**
 * In the priority list the index counts from zero and the label from one: index 2 with count 3 is
 * "Provider 3", the last card.
 */
export const listCards: ControlFamily = {
  title: "List cards",
  width: 480,
  states: {
    "Above the list": (
      <ListToolbar
        action={<Button label="Add a provider" variant="primary" icon="plus" onPress={press} />}
        trailing={<SearchInput value="" onChangeText={press} style={{ width: 200 }} />}
      />
    ),
    Cards: [
      card("At rest"),
      card("Selected", { selected: true }),
      card("Warning", { warning: true, badges: <Badge label="Key expired" tone="warn" /> }),
      card("Disabled", { disabled: true }),
    ],
    "To unfold": (
      <Held initial={true}>
        {(open, change) =>
          card("Provider", {
            expanded: open,
            // Replaces the default press handler, so pressing the card flips the held value that
            // expanded reads.
            onPress: () => change(!open),
            badges: <Badge label="Default" />,
            children: <Field label="Address" defaultValue="127.0.0.1:13042" />,
            actions: (
              <>
                <Button label="Save" size="sm" variant="primary" onPress={press} />
                <Button label="Remove" size="sm" variant="danger" onPress={press} />
              </>
            ),
          })
        }
      </Held>
    ),
    "In order of priority": [0, 1, 2].map((index) =>
      card(`Provider ${index + 1}`, {
        trailing: (
          <PriorityActions
            label={`Provider ${index + 1}`}
            index={index}
            count={3}
            onMoveUp={press}
            onMoveDown={press}
          />
        ),
      }),
    ),
  },
};
