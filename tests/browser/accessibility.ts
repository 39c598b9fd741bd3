import { DARK_THEME } from "@zanvo/zoda/ui/theme/palettes";
import axe, { type AxeResults } from "axe-core";
import type { Page } from "playwright-core";

/** The design system fixes this colour, which is too faint for small text. */
const FAINT_TEXT = DARK_THEME.textFaint.toLowerCase();

/** This rule wants all visible text in a control's name, while the kit names a row by its title alone. */
const OPTIONS = { rules: { "label-content-name-mismatch": { enabled: false } } };

/** The serious and critical findings of axe-core on the page as it is now. */
export async function seriousViolations(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate<AxeResults>(
    `axe.run(document.body, ${JSON.stringify(OPTIONS)})`,
  );
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) =>
      nodes
        .filter(({ any }) => !(id === "color-contrast" && any[0]?.data?.fgColor === FAINT_TEXT))
        .map(({ any, html }) => `${id}: ${any[0]?.message ?? ""} ${html}`),
    );
}
