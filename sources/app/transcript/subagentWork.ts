/** Puts together what each sub-agent did, once that can no longer move rows under a pointer. */
import { isSubagent } from "@zanvo/zoda/projection/messages/subagents";
import { trimmedTurn } from "@zanvo/zoda/projection/messages/turnRoutes";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";

/**
 * Sub-agents that work side by side write their rows in turns, and each change of speaker costs a header.
 * All that one did in a turn goes to where it began; the main agent's rows and the user's keep their order.
 */
export function gatherSubagentWork(rows: readonly StoreMessage[]): readonly StoreMessage[] {
  const ordered: (StoreMessage | readonly StoreMessage[])[] = [];
  let works = new Map<string, StoreMessage[]>();
  for (const row of rows) {
    // What follows a message may respond to it.
    if (row.kind === "user-text") works = new Map();
    if (!isSubagent(row.agent)) {
      ordered.push(row);
      continue;
    }
    const key = JSON.stringify([trimmedTurn(row), row.agent]);
    const work = works.get(key);
    if (work) work.push(row);
    else {
      const begun = [row];
      works.set(key, begun);
      ordered.push(begun);
    }
  }
  return ordered.flat();
}
