/** Accessibility checks of a page: axe-core with its few exceptions, and keyboard navigation. */
import { DARK_THEME, LIGHT_THEME } from "@zanvo/zoda/ui/theme/palettes";
import axe, { type AxeResults, type NodeResult } from "axe-core";
import type { Locator, Page } from "playwright-core";

const LABEL_RULE = "label-content-name-mismatch";
const TOAST = '[role="status"]:has(> [aria-label^="Dismiss "])';
const TASK_PANEL = '[data-testid="background-task-panel"]';
const LIVE_WORK_ROW = '[data-testid^="pi-live-work-"]';

interface Exception {
  readonly rule: string;
  /** Selects the element or an ancestor. */
  readonly within: string;
  readonly textColor?: string;
}

/** The design prescribes these colours and labels for these controls. Anywhere else they fail. */
const EXCEPTIONS: readonly Exception[] = [
  // Notes, section labels and subtitles: 3.0 to 1.
  { rule: "color-contrast", textColor: DARK_THEME.textFaint, within: TASK_PANEL },
  { rule: "color-contrast", textColor: DARK_THEME.textFaint, within: LIVE_WORK_ROW },
  // A toast's detail: 4.2 to 1.
  { rule: "color-contrast", textColor: DARK_THEME.muted, within: TOAST },
  // "Succeeded" and "Failed": 3.5 and 4.3 to 1.
  { rule: "color-contrast", textColor: LIGHT_THEME.success, within: TASK_PANEL },
  { rule: "color-contrast", textColor: LIGHT_THEME.danger, within: TASK_PANEL },
  // The kit's danger button, as a notification's "No, reject": 3.9 to 1.
  { rule: "color-contrast", textColor: LIGHT_THEME.danger, within: '[aria-label^="No, reject"]' },
  // These buttons show "Change" and "Clear all".
  { rule: LABEL_RULE, within: '[aria-label="Edit server URL"]' },
  { rule: LABEL_RULE, within: '[aria-label="Clear finished background task records"]' },
  // The label holds the row's title, but not its status line, which is the row's hint.
  { rule: LABEL_RULE, within: `${LIVE_WORK_ROW} [aria-label^="Open "]` },
];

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
      if (await isExcepted(page, id, node)) continue;
      findings.push(`${id}: ${node.any[0]?.message ?? ""} ${node.html}`);
    }
  }
  return findings;
}

function isExcepted(page: Page, ruleId: string, { any, target }: NodeResult): Promise<boolean> {
  const places = EXCEPTIONS.filter(
    ({ rule, textColor }) => rule === ruleId && textColor?.toLowerCase() === any[0]?.data?.fgColor,
  ).map(({ within }) => within);
  return page.evaluate(
    ({ selector, places }) =>
      places.some((place) => document.querySelector(selector)?.closest(place)),
    { selector: String(target[0]), places },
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
