import { parseMarkdown } from "@zanvo/zoda/agentChat/markdown/parseMarkdown";
import { HOSTILE_TEXTS, TYPICAL_ANSWER } from "@zanvo/zoda/agentChat/testing/markdownSamples";
import MarkdownIt from "markdown-it";

const ROUNDS = 15;
const ANSWERS_PER_ROUND = 500;

/** The mean time of one call in the best of several rounds. */
function bestTime(calls: number, parse: () => unknown): number {
  let best = Infinity;
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    for (let call = 0; call < calls; call += 1) parse();
    best = Math.min(best, (performance.now() - start) / calls);
  }
  return best;
}

/** The parser against markdown-it on typical answers, and its growth on hostile text. */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const yardstick = new MarkdownIt();
  const ours = bestTime(ANSWERS_PER_ROUND, () => parseMarkdown(TYPICAL_ANSWER));
  const theirs = bestTime(ANSWERS_PER_ROUND, () => yardstick.parse(TYPICAL_ANSWER, {}));
  const rate = (milliseconds: number) => (TYPICAL_ANSWER.length / milliseconds / 1000).toFixed(1);

  const growth = Object.entries(HOSTILE_TEXTS).map(([name, make]) => {
    const [small, large] = [make(100_000), make(1_000_000)];
    // Both sides parse 1 MB a round and keep the results, so that both pay for the same memory.
    const smallTime =
      bestTime(1, () => Array.from({ length: 10 }, () => parseMarkdown(small))) / 10;
    const largeTime = bestTime(1, () => parseMarkdown(large));
    return {
      name: `markdown, time for 1 MB against 100 KB of ${name}`,
      ratio: largeTime / smallTime,
      detail: `${largeTime.toFixed(2)} ms against ${smallTime.toFixed(2)} ms; aim: 12 or less`,
    };
  });
  return [
    {
      name: "markdown parsed a second, against markdown-it",
      ratio: theirs / ours,
      detail: `${rate(ours)} MB against ${rate(theirs)} MB; aim: 5 or more`,
    },
    ...growth,
  ];
}
