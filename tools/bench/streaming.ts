import { launchChromium } from "../../tests/browser/chromium";
import { openTranscriptPage } from "../../tests/browser/openTranscriptPage";

const ROUNDS = 12;
const PIECES = 60;

/** In Chromium, one streamed piece in a long transcript against the same in a short one. */
export async function run(): Promise<{ name: string; ratio: number; detail: string }[]> {
  const browser = await launchChromium();
  try {
    const page = await openTranscriptPage(browser);
    const measure = async (messages: number): Promise<number> => {
      await page.evaluate((count) => transcriptPage.open(count), messages);
      return page.evaluate((pieces) => transcriptPage.timeStreamedPiece(pieces), PIECES);
    };
    let short = Infinity;
    let long = Infinity;
    for (let round = 0; round < ROUNDS; round += 1) {
      short = Math.min(short, await measure(100));
      long = Math.min(long, await measure(10_000));
    }
    return [
      {
        name: "one streamed piece with 10,000 messages, against 100",
        ratio: long / short,
        detail: `${long.toFixed(2)} ms against ${short.toFixed(2)} ms; aim: 1.5 or less`,
      },
    ];
  } finally {
    await browser.close();
  }
}
