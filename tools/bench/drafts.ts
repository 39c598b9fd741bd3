/*
 * Times a keystroke in the middle of a long and of a short draft, once on the draft record in Node
 * and once in the composer on a Chromium page. Both measures take the draft's text and resolve to
 * a number, so the same comparison serves either.
 */
import { SharedDraft } from "@zanvo/zoda/drafts/sharedDraft";
import { launchChromium } from "../../tests/browser/chromium";
import { openComposerPage } from "../../tests/browser/openComposerPage";
import { compareBest } from "./support/timing";

const ROUNDS = 8;
const KEYSTROKES = 40;

type Measure = (text: string) => Promise<number>;

/** One keystroke in a draft of 20,000 characters, against one in a draft of 2,000. */
export async function run() {
  const browser = await launchChromium();
  try {
    const page = await openComposerPage(await browser.newContext());
    // Filling the box replaces the text that the measurement before left there.
    const inComposer: Measure = async (text) => {
      await page.getByRole("textbox", { name: "Message" }).fill(text);
      return page.evaluate((count) => composerPage.timeKeystroke(count), KEYSTROKES);
    };
    return [
      await compare("the shared draft record", inRecord),
      await compare("the composer, in Chromium", inComposer),
    ];
  } finally {
    await browser.close();
  }
}

const inRecord: Measure = async (text) => {
  const draft = new SharedDraft();
  draft.type(text);
  const middle = text.length / 2;
  const start = performance.now();
  for (let count = 1; count <= KEYSTROKES; count += 1) {
    // Each step passes the whole text with one more # in its middle: the third turns "ab" into
    // "a###b". Building that string is part of the measured time.
    draft.type(text.slice(0, middle) + "#".repeat(count) + text.slice(middle));
  }
  return (performance.now() - start) / KEYSTROKES;
};

async function compare(subject: string, measure: Measure) {
  // Repeats the line and cuts it off at exactly the asked length.
  const prose = (length: number) => "".padEnd(length, "Rename the module, then run its tests.\n");
  const figure = await compareBest(
    ROUNDS,
    () => measure(prose(20_000)),
    () => measure(prose(2_000)),
  );
  return {
    ...figure,
    name: `one keystroke with 20,000 characters, against 2,000: ${subject}`,
    aim: 12,
  };
}
