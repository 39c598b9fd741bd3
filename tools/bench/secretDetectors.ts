/*
 * Runs both detectors over hostile texts of two sizes, one ten times the other, and reports how
 * the mean time for a text grows. Time that grows in proportion to the length gives a ratio near
 * 10, quadratic growth one near 100. The ratio is the median of the rounds' own ratios, so it can
 * differ from the quotient of the two medians in the detail.
 */
import { hostileTexts } from "@zanvo/zoda/projection/testing/hostileTexts";
import {
  detectPotentialSensitiveValues,
  detectSensitiveValues,
} from "@zanvo/zoda/projection/turns/sensitiveValues";
import { median, milliseconds } from "./support/timing";

const ROUNDS = 9;
/** The small texts are scanned this often, so that both sides run long enough to meet the same noise. */
const SCALE = 10;

export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const smallTexts = Array.from({ length: SCALE }, () => hostileTexts(100_000)).flat();
  const largeTexts = hostileTexts(100_000 * SCALE);
  const rounds = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push({ small: await timePerText(smallTexts), large: await timePerText(largeTexts) });
  }
  const small = median(rounds.map((round) => round.small));
  const large = median(rounds.map((round) => round.large));
  return [
    {
      name: "secret detectors on 1 MB of hostile text against 100 KB; aim 12 or less",
      ratio: median(rounds.map((round) => round.large / round.small)),
      detail: `${large.toFixed(0)} ms against ${small.toFixed(1)} ms, mean of ${largeTexts.length} kinds of text`,
    },
  ];
}

async function timePerText(texts: readonly string[]): Promise<number> {
  const time = await milliseconds(async () => {
    for (const text of texts) {
      detectSensitiveValues(text);
      detectPotentialSensitiveValues(text);
    }
  });
  // A mean for each text, since the small side has ten times as many.
  return time / texts.length;
}
