/** Random transcripts for tests of what is computed as a transcript grows. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import { agentText, event, transcript, turnStart, userText } from "./transcriptRows";

function randomNumbers(seed: number): (below: number) => number {
  let state = seed * 2_654_435_761 + 1;
  return (below) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * below);
  };
}

/** Turns that mostly follow each other, with queued input, steering, late rows and lost ends. */
function randomRecords(seed: number, length: number): unknown[] {
  const random = randomNumbers(seed);
  const records: unknown[] = [];
  let turn = 1;
  while (records.length < length) {
    const isLate = random(40) === 0;
    const envelope = { turn: random(60) === 0 ? null : `t${isLate ? 1 + random(turn) : turn}` };
    const call = `c${turn}.${random(3)}`;
    const gate = `zoda:bash:${turn * 3 + random(3)}`;
    const inTurn = (ev: Record<string, unknown>) => event(ev, envelope);
    const loop = { t: "command-runtime", loopActive: true, loopText: "x", loopRound: random(3) };
    const kinds: (() => unknown)[] = [
      () => userText("a"),
      () => agentText("b", envelope),
      () => inTurn({ t: "text", text: "c", thinking: true }),
      () => inTurn({ t: "tool-call-start", call, name: "znv_bash", args: { command: "ls" } }),
      () => inTurn({ t: "tool-call-end", call, result: "out" }),
      () =>
        inTurn({ t: "tool-call-start", call: gate, name: "zoda_permission", title: "znv_bash" }),
      () => inTurn({ t: "tool-call-end", call: gate, permissions: { result: "approved" } }),
      () => inTurn({ t: "tool-call-end", call: gate, permissions: { result: "denied" } }),
      () => inTurn({ t: "tool-call-start", call: `zoda:plan:${turn}`, name: "zoda_plan_review" }),
      () => inTurn({ t: "usage", model: `m${random(2)}`, completionTokens: 1 }),
      () => inTurn({ t: "service", zoda: "turn.stopped", text: "Turn stopped before finishing." }),
      () => inTurn({ t: "service", zoda: "turn.failed", presentation: "error", text: "No" }),
      () => (random(4) === 0 ? inTurn(loop) : agentText("d", envelope)),
    ];
    if (random(8) === 0) {
      if (random(2) === 0) {
        const last = `last${turn}`;
        records.push(inTurn({ t: "tool-call-start", call: last, name: "znv_read" }));
        records.push(inTurn({ t: "tool-call-end", call: last, result: "text" }));
        records.push(agentText("answer", envelope));
      }
      records.push(event({ t: "turn-end", status: random(5) ? "completed" : "failed" }, envelope));
      turn += 1;
      if (random(5) > 0) records.push(userText("next"));
      records.push(turnStart({}, { turn: `t${turn}` }));
    } else {
      records.push(kinds[random(kinds.length)]?.());
    }
  }
  return records;
}

/** The states of a random transcript, oldest first. Each seed always gives the same ones. */
export function growingTranscript(seed: number): DecryptedSessionMessage[][] {
  const rows = transcript(...randomRecords(seed, 120));
  const random = randomNumbers(seed);
  const lengths: number[] = [];
  for (let length = 0; length < rows.length; length += 1 + random(9)) lengths.push(length);
  // A list can also get shorter, as when an unsent message is withdrawn.
  return [...lengths, rows.length, rows.length - 5].map((length) => rows.slice(0, length));
}
