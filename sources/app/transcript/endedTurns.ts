/** Finds the row that ends a turn, below which the turn as a whole is summed up. */
import {
  type AgentDisplayItem,
  type AgentDisplaySnapshot,
  isAgentOutput,
  isTurnWork,
  turnWorkLeadMessage,
} from "@zanvo/zoda/agentChat";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";

type Items = readonly AgentDisplayItem[];

const NOTHING: Items = [];

/** All that the agents did in the turn that ends with this item; nothing for any other item. */
export function endedTurn(item: AgentDisplayItem, { items, session }: AgentDisplaySnapshot): Items {
  const turn = turnOf(item);
  if (turn === null) return NOTHING;
  // Searching from the end is faster, because the rows on the page are mostly the newest.
  const position = items.lastIndexOf(item);
  let next = position + 1;
  while (next < items.length && turnOf(items[next]) === null) next += 1;
  const isBusy = hasOpenTurn(session);
  const isOpen = isBusy && !isAnswered(item, items.slice(position + 1));
  if (next < items.length ? turnOf(items[next]) === turn : isOpen) return NOTHING;
  let before = position - 1;
  while (before >= 0 && [turn, null].includes(turnOf(items[before]))) before -= 1;
  return items.slice(before + 1, position + 1).filter((other) => turnOf(other) === turn);
}

/** A message after an answer begins the next turn. One that follows work may only steer it. */
function isAnswered(item: AgentDisplayItem, later: Items): boolean {
  const isAnswer = item.kind === "agent-text" || (isTurnWork(item) && Boolean(item.answer));
  return isAnswer && later.some(({ kind }) => kind === "user-text");
}

function turnOf(item: AgentDisplayItem | undefined): string | null {
  return (item && isAgentOutput(item) && turnWorkLeadMessage(item)?.turn) || null;
}
