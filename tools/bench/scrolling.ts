import { launchChromium } from "../../tests/browser/chromium";
import { openTranscriptPage } from "../../tests/browser/openTranscriptPage";

const ROWS = 4000;
/** The list opens with the rows in sight, and these are in the page soon after. */
const ROWS_AT_FIRST = 30;

/** In Chromium, the size of the page once the reader has scrolled up through a long transcript. */
export async function run() {
  const browser = await launchChromium();
  try {
    const page = await openTranscriptPage(browser);
    await page.evaluate((rows) => transcriptPage.open(rows), ROWS);
    const countElements = () => page.locator("*").count();
    const oldestAtFirst = `Message ${ROWS - ROWS_AT_FIRST + 1}`;
    await page.getByText(oldestAtFirst, { exact: true }).waitFor({ state: "attached" });
    const atFirst = await countElements();
    await page.getByRole("region", { name: "Transcript" }).hover();
    while ((await page.getByText("Message 1", { exact: true }).count()) === 0)
      await page.mouse.wheel(0, -3000);
    const afterwards = await countElements();
    return [
      {
        name: `page elements after scrolling through ${ROWS.toLocaleString("en")} rows, against the first screen`,
        ratio: afterwards / atFirst,
        detail: `${afterwards} against ${atFirst}`,
        aim: 3,
      },
    ];
  } finally {
    await browser.close();
  }
}
