/*
 * Shows the general card in its plain, pressable, selected and disabled forms, and the card that
 * asks for an answer with an idle and a loading action.
 */
import { Badge, Card, CardDescription, NeedsYouCard } from "@zanvo/zoda/ui/controls/uiKit";
import { type ControlFamily, press } from "../family";

/**
 * Spread first into each general card, so the states differ in their flags, handler and content
 * alone. The const assertion keeps the icon a literal type rather than a string.
 */
const card = { title: "Studio", subtitle: "Linux, 3 sessions", icon: "desktop" } as const;

const paired = "Paired on the 3rd of March.";

export const cards: ControlFamily = {
  title: "Cards",
  width: 320,
  states: {
    Plain: (
      <Card {...card} badge={<Badge label="Online" tone="success" />}>
        <CardDescription>{paired}</CardDescription>
      </Card>
    ),
    "To press": <Card {...card} onPress={press} />,
    Selected: <Card {...card} selected onPress={press} />,
    Disabled: <Card {...card} disabled onPress={press} />,
    "Selected, disabled": <Card {...card} selected disabled onPress={press} />,
    "Needs you": (
      <NeedsYouCard
        title="Allow the agent to run the tests?"
        detail="It has changed four files."
        action={{ label: "Answer", onPress: press }}
      />
    ),
    "Needs you, busy": (
      <NeedsYouCard
        title="Allow the agent to run the tests?"
        action={{ label: "Answer", loading: true, onPress: press }}
      />
    ),
  },
};
