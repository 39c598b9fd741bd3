/*
 * Times in Chromium how long one more piece of an answer takes when the answer is already long,
 * and when it is short. Each measurement opens a transcript of 100 rows first, so both lengths
 * begin with the same call.
 */
import { TYPICAL_ANSWER } from "@zanvo/zoda/agentChat/testing/markdownSamples";
import { launchChromium } from "../../tests/browser/chromium";
import { openTranscriptPage } from "../../tests/browser/openTranscriptPage";
import { compareBest } from "./support/timing";

const ROUNDS = 6;
const ROUNDS_ON_PAGE = 20;

/**
 * Joins whole copies of the sample, so the text may be longer than asked: a sample of 600
 * characters gives 1200 for 1000.
 */
const answerOf = (length: number) =>
  TYPICAL_ANSWER.repeat(Math.ceil(length / TYPICAL_ANSWER.length));

/** In Chromium, the next piece of a long answer against the next piece of a short one. */
export async function run() {
  const browser = await launchChromium();
  try {
    const page = await openTranscriptPage(browser);
    const measure = async (answer: string): Promise<number> => {
      await page.evaluate(() => transcriptPage.open(100));
      // The function runs in the page, so the values it needs are passed as arguments.
      return page.evaluate(([text, rounds]) => transcriptPage.timeStreamedPiece(text, rounds), [
        answer,
        ROUNDS_ON_PAGE,
      ] as const);
    };
    const figure = await compareBest(
      ROUNDS,
      () => measure(answerOf(100_000)),
      () => measure(answerOf(1000)),
    );
    return [{ ...figure, name: "one more piece of an answer, at 100 kB against 1 kB", aim: 2 }];
  } finally {
    await browser.close();
  }
}
