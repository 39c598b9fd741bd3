import type { DecryptedSessionMessage } from "@zanvo/sync";
import { expect, test } from "vitest";
import { buildStoreMessages, ROW_PROJECTION } from "./messages/storeMessages";
import { keepSettledTurns } from "./settledTurns";
import { growingTranscript } from "./testing/growingTranscript";
import { agentText, transcript, turnEnd, userText } from "./testing/transcriptRows";
import { READING, readTranscript } from "./turns/readTranscript";

test("a transcript that grows reads as it does when it is read whole", () => {
  for (let seed = 1; seed <= 8; seed += 1) {
    for (const rows of growingTranscript(seed)) {
      const projection = buildStoreMessages(rows);
      const { nothing, extend } = ROW_PROJECTION;
      expect(projection).toEqual(extend(nothing, rows, undefined, false).projection);

      const reading = readTranscript(projection.messages);
      const whole = READING.extend(READING.nothing, projection.messages, undefined, false);
      expect(reading.invocations).toEqual(whole.invocations);
      expect(reading.pendingGates(0)).toEqual(whole.pendingGates(0));
      expect(reading.settledGateIds()).toEqual(whole.settledGateIds());
    }
  }
});

test("a new row makes only the turns after the settled ones be read again", () => {
  const { rules, nothing, extend } = ROW_PROJECTION;
  const read: number[] = [];
  const project = keepSettledTurns<DecryptedSessionMessage, typeof nothing, undefined>({
    rules,
    nothing,
    extend(before, rows, context, isSettled) {
      read.push(rows.length);
      return extend(before, rows, context, isSettled);
    },
  });
  const turns = Array.from({ length: 50 }, (_, index) => {
    const turn = { turn: `t${index}` };
    return [userText("a"), agentText("b", turn), agentText("c", turn), turnEnd("completed", turn)];
  });
  const rows = transcript(...turns.flat());
  project(rows.slice(0, -1), undefined);
  read.length = 0;
  const { messages } = project(rows, undefined).projection;
  expect(read).toEqual([4]);
  expect(project([...rows], undefined).projection.messages).toBe(messages);
});

test("a list that its owner has changed in place is read again", () => {
  const rows = transcript(userText("a"), agentText("b"), userText("c"));
  const [, , third] = rows;
  if (!third) throw new Error("A row is missing.");
  const texts = () => buildStoreMessages(rows).messages.map(({ text }) => text);
  rows.pop();
  expect(texts()).toEqual(["a", "b"]);
  rows.push(third);
  expect(texts()).toEqual(["a", "b", "c"]);
  rows.splice(1, 1);
  expect(texts()).toEqual(["a", "c"]);
});
