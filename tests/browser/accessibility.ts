/** Accessibility checks of a page: axe-core with its few exceptions, and keyboard navigation. */
import axe, { type AxeResults, type NodeResult } from "axe-core";
import type { Locator, Page } from "playwright-core";

const LABEL_RULE = "label-content-name-mismatch";

/** The design prescribes these controls' labels. */
const PRESCRIBED_LABELS = [
  // These buttons show "Change" and "Clear all".
  '[aria-label="Edit server URL"]',
  '[aria-label="Clear finished background task records"]',
  // The label holds the row's title, but not its status line, which is the row's hint.
  '[data-testid^="pi-live-work-"] [aria-label^="Open "]',
].join();

/** Some versions of axe-core leave the label rule off by default. */
const OPTIONS = { rules: { [LABEL_RULE]: { enabled: true } }, resultTypes: ["violations"] };

/** The serious and critical findings of axe-core on the page as it is now. */
export async function seriousViolations(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(axe.source);
  const { violations } = await page.evaluate<AxeResults>(`axe.run(${JSON.stringify(OPTIONS)})`);
  const findings: string[] = [];
  for (const { id, impact, nodes } of violations) {
    if (impact !== "serious" && impact !== "critical") continue;
    for (const node of nodes) {
      if (id === LABEL_RULE && (await hasPrescribedLabel(page, node))) continue;
      findings.push(`${id}: ${node.any[0]?.message ?? ""} ${node.html}`);
    }
  }
  return findings;
}

function hasPrescribedLabel(page: Page, { target }: NodeResult): Promise<boolean> {
  return page.evaluate(
    ([selector, prescribed]) => document.querySelector(selector)?.closest(prescribed) != null,
    [String(target[0]), PRESCRIBED_LABELS] as const,
  );
}

/** Presses Tab until `target` has the focus. Throws if a stop on the way does not show its focus. */
export async function tabTo(target: Locator): Promise<void> {
  const page = target.page();
  await target.and(page.locator(":not([aria-disabled=true])")).waitFor();
  for (let presses = 0; presses < 80; presses += 1) {
    if (await target.evaluate((element) => element === document.activeElement)) return;
    await page.keyboard.press("Tab");
    const unmarked = await page.evaluate(unmarkedFocus);
    if (unmarked) throw new Error(`The focus is not visible on ${unmarked}`);
  }
  throw new Error(`Tab never reaches ${target}.`);
}

/** Runs in the page. Returns the focused element's markup if it shows neither a ring nor a caret. */
function unmarkedFocus(): string | null {
  const focused = document.activeElement;
  if (!focused || focused.matches("body, textarea, input:read-write")) return null;
  const { outlineStyle, outlineWidth } = getComputedStyle(focused);
  const hasRing = outlineStyle !== "none" && Number.parseFloat(outlineWidth) > 0;
  return hasRing && focused.checkVisibility({ opacityProperty: true })
    ? null
    : focused.outerHTML.slice(0, 300);
}
