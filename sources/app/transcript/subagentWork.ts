/** Puts together what each sub-agent did, once that can no longer move rows under a pointer. */
import { trimmedTurn } from "@zanvo/zoda/projection/messages/turnRoutes";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";

/** An agent that was sent for a single job. A "coder_1" is asked again and again, and answers others. */
const SINGLE_JOB = /[\da-f]{16}$/i;

/**
 * Sub-agents that work side by side write their rows in turns, and each change of speaker costs a header.
 * All that one did for its job goes to where it began; all other rows keep their order.
 */
export function gatherSubagentWork(rows: readonly StoreMessage[]): readonly StoreMessage[] {
  const ordered: (StoreMessage | readonly StoreMessage[])[] = [];
  let works = new Map<string, StoreMessage[]>();
  for (const row of rows) {
    // What follows a message may respond to it.
    if (row.kind === "user-text") works = new Map();
    if (!SINGLE_JOB.test(row.agent ?? "")) {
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
