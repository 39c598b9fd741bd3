/** The project that the scripted agent's long task works on: its files, and what its commands print. */
import type { Workbench } from "./workbench";

/**
 * The order matters: testRun fails modules from the front, and matches reports the first eight.
 * The literal 12 in testRun and the word "twelve" in PLAN repeat the length of this list, so
 * change them together with it.
 */
export const MODULES = [
  "orders",
  "refunds",
  "taxes",
  "invoices",
  "customers",
  "shipping",
  "stock",
  "prices",
  "discounts",
  "reports",
  "exports",
  "vouchers",
];

export const TASKS = [
  "Find out where amounts are rounded",
  "Agree on a plan",
  "Compute in whole cents",
  "Adapt the tests",
];

export const pathOf = (name: string): string => `src/${name}.ts`;
export const testPathOf = (name: string): string => `src/${name}.test.ts`;

/**
 * Exports a function named after the module, such as ordersTotal for "orders", which testOf
 * imports under the same name. It adds up unrounded products and rounds once at the end, through
 * money.round. Both versions of money.ts export round, so this source works before and after the
 * task.
 */
export const sourceOf = (name: string): string => `import * as money from "./money";

export function ${name}Total(rows: readonly { price: number; count: number }[]): number {
  let total = 0;
  for (const { price, count } of rows) total += price * count;
  return money.round(total);
}
`;
/**
 * Three times 4.115 is 12.345, half a cent between two amounts, so the expected 12.35 depends on
 * rounding up. ISSUE and testRun quote the same amounts.
 */
export const testOf = (name: string): string => `import { expect, test } from "vitest";
import { ${name}Total } from "./${name}";

test("the total of ${name} is rounded once", () => {
  expect(${name}Total([{ price: 4.115, count: 3 }])).toBe(12.35);
});
`;

const MONEY_BEFORE = `export function round(amount: number): number {
  return Math.round(amount * 100) / 100;
}
`;
/**
 * MONEY_AFTER, MONEY_PATCH and SUMMARY all embed this text. Its four lines and the newline at its
 * end count in the patch, whose hunk header gives fixed line numbers.
 */
const TO_CENTS = `/** Half a cent is rounded up, as the tax office asks for. */
export function toCents(amount: number): number {
  return Math.round(amount * 100 + Number.EPSILON);
}
`;
/**
 * Keeps round as a wrapper around toCents, so that modules calling money.round need no change at
 * once.
 */
export const MONEY_AFTER = `${TO_CENTS}
/** @deprecated Use toCents. */
export function round(amount: number): number {
  return toCents(amount) / 100;
}
`;
/**
 * Has to lead from MONEY_BEFORE to MONEY_AFTER. The multiline replace puts a plus before each line
 * and also after the last newline, which yields the added blank line. That gives 4 lines of
 * toCents, 1 blank, 1 comment and the 3 lines of round: 9 new lines against 3 old ones, as the
 * hunk header says. Another line in TO_CENTS would need a higher count there.
 */
export const MONEY_PATCH = `--- a/src/money.ts
+++ b/src/money.ts
@@ -1,3 +1,9 @@
${TO_CENTS.replace(/^/gm, "+")}
+/** @deprecated Use toCents. */
 export function round(amount: number): number {
-  return Math.round(amount * 100) / 100;
+  return toCents(amount) / 100;
 }
`;
export const CURRENCY = `/** The number of decimals that each currency is printed with. */
export const DECIMALS = { EUR: 2, USD: 2, JPY: 0 } as const;
`;

/** No module uses this file. */
export const UNUSED_PATH = "src/rounding.ts";

/** Writes and commits the files as they are before the task. */
export async function layOut({ folder, files }: Workbench): Promise<void> {
  // Every generated module imports this file.
  await files.write("src/money.ts", Buffer.from(MONEY_BEFORE));
  await files.write(UNUSED_PATH, Buffer.from("export const DIGITS = 2;\n"));
  for (const name of MODULES) {
    await files.write(pathOf(name), Buffer.from(sourceOf(name)));
    await files.write(testPathOf(name), Buffer.from(testOf(name)));
  }
  // The commit takes what is staged, so the writes and then the add must have finished before it.
  await folder.git(["add", "src"]);
  await folder.git(["commit", "--quiet", "--message=Add the shop"]);
}

/**
 * Gives 14 lines: the twelve modules in their order, then the two other files that layOut writes.
 * The test files are left out.
 */
export const LISTING = [...MODULES.map((name) => `${name}.ts`), "money.ts", "rounding.ts"].join(
  "\n",
);
export const matches = (pattern: string): string =>
  MODULES.slice(0, 8)
    .map((name, index) => `${pathOf(name)}:${index + 4}: ${pattern.replaceAll("\\", "")}total)`)
    .join("\n");

export const ISSUE = `## Totals differ by a cent

An order of three vouchers at **4.115** costs 12.35 in the shop and 12.34 on the invoice.
`;
/** One dark pixel. */
export const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYGD4DwABBAEAX+XDSwAAAABJRU5ErkJggg==";

/**
 * Fixed text, newest commit first; the commit that layOut makes does not appear in it.
 */
export const LOG = `4be1c07 Round totals for the new invoices
91d20aa Send refunds at once
0c2f6b3 Add vouchers
77e5d10 Read the tax rates from the table
a03c9ef Start the shop
`;

/**
 * Wraps the text in a terminal colour sequence and a full reset. The reset ends every attribute,
 * so coloured text placed inside other coloured text would end the outer colour too.
 */
const colour = (number: number, text: string): string => `\u001b[${number}m${text}\u001b[0m`;

/** A progress bar that redraws its line. */
export const INSTALLATION = `${Array.from({ length: 21 }, (_, step) => {
  const bar = "#".repeat(step).padEnd(20, ".");
  return `\r\u001b[K[${colour(36, bar)}] ${step * 5}% reify`;
}).join("")}\n\n${colour(32, "added 214 packages")} in 3s\n`;

/**
 * Expects 0 to 12 failures and gives them to the first modules. With 3, orders, refunds and taxes
 * fail, and the totals read 3 failed and 9 passed of 12 files, 3 failed and 25 passed of 28 tests.
 */
export function testRun(failures: number): string {
  const files = MODULES.map((name, index) =>
    index < failures
      ? `${colour(31, " FAIL ")} ${testPathOf(name)}\n   expected 12.34 to be 12.35`
      : `${colour(32, " ✓ ")} ${testPathOf(name)} ${colour(2, "(1 test)")} ${index + 3}ms`,
  );
  // Without failures this part disappears, separator included, and only the passed count remains.
  const failed = failures ? `${colour(31, `${failures} failed`)} | ` : "";
  return `${files.join("\n")}

 Test Files  ${failed}${colour(32, `${12 - failures} passed`)} (12)
      Tests  ${failed}${colour(32, `${28 - failures} passed`)} (28)
   Duration  1.42s
`;
}

export const LINT = `src/orders.ts:1:10 ${colour(33, "lint/correctness/noUnusedImports")}

  ${colour(31, "×")} This import is unused.

Found ${colour(31, "2 errors")}.
`;
/**
 * Each carriage return makes the next text overwrite the line. No clearing is needed, because no
 * text is shorter than the one before it.
 */
export const BUILD = `vite v8.0.0 building for production...
transforming (1)\rtransforming (26)\r${colour(32, "✓")} 26 modules transformed.
dist/index.js  ${colour(1, "18.20 kB")}
`;
/**
 * The longest path has 16 characters, so a width of 18 lines up the bars. The totals below are
 * fixed, not summed from the rows, and COMMITTED repeats them.
 */
export const DIFF_STAT = `${MODULES.map((name) => ` ${pathOf(name).padEnd(18)} | 4 ${colour(32, "++")}${colour(31, "--")}`).join("\n")}
 26 files changed, 53 insertions(+), 50 deletions(-)
`;

/**
 * The quoted EOF keeps the shell from expanding anything in the message. Its first line returns in
 * COMMITTED.
 */
export const COMMIT = `git add -A && git commit -m "$(cat <<'EOF'
Compute totals in whole cents

Every module rounded by itself, so that totals differed by a cent.
EOF
)"`;
export const COMMITTED = `[main 8d3e2f1] Compute totals in whole cents
 26 files changed, 53 insertions(+), 50 deletions(-)
`;
/** Behind a pipe, the command ends as if the push had worked. */
export const REJECTED_PUSH = ` ! [rejected]        main -> main (fetch first)
error: failed to push some refs to 'git.shop.example:shop.git'
hint: Updates were rejected because the remote contains work that you do not have locally.
`;
/**
 * The rebase makes a new commit, hence an id other than the one in COMMITTED.
 */
export const PUSHED = `Successfully rebased and updated refs/heads/main.
To git.shop.example:shop.git
   4be1c07..c51a9d4  main -> main
`;

/**
 * The new column must be filled before SET NOT NULL can hold, and the old one can go only after
 * its values are converted, 12.35 becoming 1235. A failing curl ends the script before the backup
 * is removed. Write shell variables without braces here, since the template literal would take a
 * dollar sign with a brace for its own.
 */
export const MIGRATION = `set -euo pipefail
backup="orders-$(date +%F).sql"
pg_dump --table=orders shop > "$backup"

psql shop <<'SQL'
BEGIN;
ALTER TABLE orders ADD COLUMN total_cents integer;
UPDATE orders SET total_cents = round(total * 100);
ALTER TABLE orders ALTER COLUMN total_cents SET NOT NULL;
ALTER TABLE orders DROP COLUMN total;
COMMIT;
SQL

for region in eu us asia; do
  curl --fail --silent --request POST "https://$region.shop.example/cache/clear"
done
rm "$backup"
`;

export const PLAN = `## Compute in whole cents

1. Let **one** function in \`src/money.ts\` round.
2. Use it in all twelve modules.
3. Convert the stored orders.
4. Adapt the tests.

Nothing changes for customers, except that totals add up.
`;

/**
 * Trimming TO_CENTS keeps a blank line out of the code block. The README sample needs a fence of
 * four backticks, because it contains one of three.
 */
export const SUMMARY = `## Totals are computed in whole cents

Every module now rounds **once**, with \`toCents\`:

\`\`\`ts
${TO_CENTS.trimEnd()}
\`\`\`

| | before | now |
|---|---|---|
| Modules that round by themselves | 8 | 0 |
| Failing tests | 3 | 0 |

- Changed 12 modules and their tests
- Converted 1204 stored orders

To convert the exports of the last years as well:

1. Copy them: \`cp -r exports/*.csv /tmp/exports\`
2. Run this in the copy:

   \`\`\`python
   for row in rows:
       if row["total"]:
           row["total_cents"] = round(float(row["total"]) * 100)
   \`\`\`
3. Compare both with **[the report](https://shop.example/reports/totals_(2026))**.

| Option | Type | Default |
|---|---|---|
| \`rounding\` | \`"up" | "even"\` | \`"up"\` |
| \`currency\` | \`keyof typeof DECIMALS\` | \`"EUR"\` |

Find what still uses the old amounts with \`grep -rn "amount" exports | wc -l\`.

The README has a new section:

\`\`\`\`markdown
## Amounts

All amounts are **whole cents**:

\`\`\`sh
npm run totals -- --in cents
\`\`\`
\`\`\`\`

What is left: 2 * 3 * 4 vouchers are still printed with the old amounts.
`;
