/** An hour of an agent's work in short: some hundred calls, with everything that a transcript must cope with. */

import { newId } from "../sessions/routes";
import * as shop from "./sampleShop";
import type { Question, Turn } from "./turn";
import type { Workbench } from "./workbench";

interface Call {
  readonly name: string;
  readonly args: object;
  /** By default, the call returns the text of the file at its path. */
  readonly result?: unknown;
  readonly fails?: boolean;
  readonly asks?: string;
  /** The new text of the file at the call's path. */
  readonly writes?: string;
  readonly deletes?: string;
  /** The sub-agent that works during the call, and its steps. */
  readonly delegates?: { readonly role: string; readonly steps: readonly Step[] };
}

const PAUSES_PER_COMMAND = 6;

/** A text that the agent writes, a call, or several calls at the same time. */
type Step = string | Call | readonly Call[];

const list = (path: string, result: string): Call => ({ name: "znv_ls", args: { path }, result });
const read = (path: string): Call => ({ name: "znv_read", args: { path } });
const search = (pattern: string, result = shop.matches(pattern)): Call => ({
  name: "znv_grep",
  args: { pattern, path: "src" },
  result,
});
const run = (command: string, stdout = "", exitZoda = 0, stderr = ""): Call => ({
  name: "znv_bash",
  args: { command },
  result: { exitZoda, stdout, stderr },
});
const edit = (path: string, text: string, old_string: string, new_string: string): Call => ({
  name: "znv_edit",
  args: { path, old_string, new_string },
  result: `Edited ${path}.`,
  writes: text.replace(old_string, new_string),
});
const delegate = (role: string, prompt: string, ...steps: Step[]): Call => ({
  name: "Task",
  args: { description: prompt.split("\n", 1)[0], prompt },
  result: steps.findLast((step) => typeof step === "string"),
  delegates: { role, steps },
});
/** A tool of another program, which returns texts and pictures side by side. */
const readIssue = (id: number, text: string): Call => ({
  name: "mcp__tracker__read_issue",
  args: { id },
  result: [
    { type: "text", text },
    { type: "image", mimeType: "image/png", data: shop.PICTURE },
  ],
});
const tasks = (done: number): Call => ({
  name: "znv_todo",
  args: {
    todos: shop.TASKS.map((content, index) => ({
      id: String(index + 1),
      content,
      status: index < done ? "completed" : index === done ? "in_progress" : "pending",
    })),
  },
  result: "Updated the list.",
});
const editModule = (name: string): Call =>
  edit(shop.pathOf(name), shop.sourceOf(name), "money.round(total)", "money.toCents(total)");

const LOOK_AROUND: readonly Step[] = [
  readIssue(212, shop.ISSUE),
  "I will first look at how the shop computes its totals.",
  [list(".", "README.md\nsrc"), list("src", shop.LISTING), search("round\\("), search("toFixed")],
  tasks(0),
  run("git log --oneline -5", shop.LOG),
  run("npm ci", shop.INSTALLATION),
  ...[0, 4, 8].map((start) =>
    shop.MODULES.slice(start, start + 4).map((name) => read(shop.pathOf(name))),
  ),
  "Now the tests of the first eight.",
  ...[0, 4].map((start) =>
    shop.MODULES.slice(start, start + 4).map((name) => read(shop.testPathOf(name))),
  ),
  { ...read("src/euros.ts"), fails: true, result: "File not found: src/euros.ts" },
  run("npm test", shop.testRun(3), 1),
  "Three tests fail already. Three sub-agents can find out why while I read on.",
  [
    delegate(
      "coder_1",
      "Find every place in src/ that rounds an amount.\nFor each, say:\n- which file and line\n- whether the result is stored",
      search("Math.round"),
      [read("src/orders.ts"), read("src/refunds.ts"), read("src/taxes.ts")],
      run("grep -rn 'parseFloat' src", "", 1),
      delegate(
        "reviewer",
        "Compare the rates in src/taxes.ts with the invoices of the last quarter.",
        read("src/taxes.ts"),
        run("node scripts/compareRates.js", "21 rates compared, 0 differ\n"),
        "The rates are right. Only their rounding is not.",
      ),
      "Eight modules round by themselves, and **three** of them store the result.",
    ),
    delegate(
      "coder_2",
      "Find the commit that introduced `round()` and say why it was done.",
      run("git log -S'round(' --oneline", "4be1c07 Round totals for the new invoices\n"),
      run("git show 4be1c07 --stat", " src/money.ts | 3 +++\n 1 file changed, 3 insertions(+)\n"),
      "It came with the invoices, which needed two decimals.",
    ),
    delegate(
      "tester",
      "Say which of the failing tests expect a rounded amount.",
      run("npx vitest run src/orders", shop.testRun(3), 1),
      [read("src/orders.test.ts"), read("src/refunds.test.ts"), read("src/taxes.test.ts")],
      search("toBe\\("),
      "All three do: they expect `12.35` where the shop now returns `12.345`.",
    ),
    search("total"),
  ],
  tasks(1),
];

const QUESTION: Question = {
  header: "Old invoices",
  question: "Shall invoices that were sent before keep their rounded totals?",
  choices: [
    { id: "keep", label: "Keep them", description: "Nothing changes for customers." },
    { id: "convert", label: "Convert them", description: "Some totals change by one cent." },
    { id: "ask", label: "Mark them", description: "Someone looks at each difference." },
  ],
  recommended_choice_id: "keep",
  allow_custom_input: true,
};

const CHANGE: readonly Step[] = [
  tasks(2),
  ...[0, 4, 8].flatMap((start): Step[] => [
    ...shop.MODULES.slice(start, start + 4).map(editModule),
    run(`npx tsc --noEmit && npx vitest run src/${shop.MODULES[start]}`, shop.testRun(0)),
  ]),
  "All modules use whole cents now. The next steps need your permission.",
  [
    {
      ...run("npm", "+ shop@2.0.0-next.1\n"),
      args: {
        command: "npm",
        args: ["publish", "--tag", "next", "--access", "public"],
        env: { NODE_ENV: "production", NPM_CONFIG_REGISTRY: "https://registry.shop.example" },
        cwd: ".",
      },
      asks: "Publish a preview",
    },
    { ...run(shop.MIGRATION, "1204 orders converted\n"), asks: "Convert the stored orders" },
    {
      name: "znv_apply_patch",
      args: { path: "src/money.ts", patch: shop.MONEY_PATCH },
      result: "Patched src/money.ts.",
      writes: shop.MONEY_AFTER,
      asks: "Replace the rounding",
    },
    {
      name: "znv_write_file",
      args: { path: "src/currency.ts", content: shop.CURRENCY },
      result: "Wrote src/currency.ts.",
      writes: shop.CURRENCY,
      asks: "Add a module",
    },
    {
      name: "znv_deploy_preview",
      args: { target: "staging", notes: "Totals in whole cents.\nNo change for customers." },
      result: { url: "https://preview.shop.example", healthy: true },
      asks: "Show the change on the staging server",
    },
  ],
  tasks(3),
  "Now the tests. They still expect the old amounts.",
  ...shop.MODULES.map((name) =>
    edit(shop.testPathOf(name), shop.testOf(name), "toBe(12.35)", "toBe(1235)"),
  ),
  run("npm test", shop.testRun(1), 1),
  read("src/stock.ts"),
  edit(
    "src/stock.ts",
    shop.sourceOf("stock").replace("money.round", "money.toCents"),
    "price * count",
    "price * Math.max(count, 0)",
  ),
  run("npx biome check .", shop.LINT, 1),
  run("npx biome check --write .", "Checked 26 files in 41ms. Fixed 2 files.\n"),
  [run("npm test", shop.testRun(0)), run("npm run build", shop.BUILD), search("toFixed", "")],
  {
    name: "znv_apply_patch",
    args: {
      path: shop.UNUSED_PATH,
      patch: `*** Begin Patch\n*** Delete File: ${shop.UNUSED_PATH}\n*** End Patch`,
    },
    result: `Deleted ${shop.UNUSED_PATH}.`,
    deletes: shop.UNUSED_PATH,
  },
  run("git diff --stat", shop.DIFF_STAT),
  run(shop.COMMIT, shop.COMMITTED),
  run("git push origin main 2>&1 | tail -3", shop.REJECTED_PUSH),
  "The server has newer commits, so I take them first.",
  run("git pull --rebase origin main && git push origin main", shop.PUSHED),
  tasks(4),
];

export async function longTask(turn: Turn, workbench: Workbench): Promise<void> {
  await shop.layOut(workbench);
  const take = stepTaker(turn, workbench);
  await turn.say("The totals differ by a cent here and there. That smells of rounding.", true);
  await take(LOOK_AROUND);
  const { choiceId, text } = await turn.ask(QUESTION);
  const choice = QUESTION.choices.find(({ id }) => id === choiceId)?.label;
  // A message that the user wrote instead is an answer too.
  const answer = text || choice || (await turn.hear()) || "none";
  await turn.say(`Your answer on old invoices: **${answer}**. Here is my plan.`);
  if (!(await turn.reviewPlan(shop.PLAN))) {
    return turn.say("You rejected the plan, so I changed nothing.");
  }
  await take(CHANGE);
  await turn.say(shop.SUMMARY);
}

/** A hundred finished turns, for trying a long session. */
export async function longSession(turn: Turn, workbench: Workbench): Promise<void> {
  await shop.layOut(workbench);
  for (let number = 1; number <= 100; number += 1) {
    const name = shop.MODULES[number % shop.MODULES.length] ?? "";
    await turn.recall(`Request ${number}: does the module "${name}" round well?`, async (past) => {
      const take = stepTaker(past, workbench);
      await take([[read(shop.pathOf(name)), search(name)], run("npm test", shop.testRun(0))]);
      await past.say(
        `Answer ${number}: yes, \`${shop.pathOf(name)}\` rounds **once**, at the end.`,
      );
    });
  }
  await turn.say("These were a hundred turns.");
}

function stepTaker(turn: Turn, { folder, files }: Workbench) {
  async function call(
    { name, args, delegates, writes, deletes, result, ...tool }: Call,
    subagent?: string,
  ): Promise<void> {
    const path = "path" in args ? folder.resolve(String(args.path)) : "";
    await turn.callTool({
      ...tool,
      name,
      args: path ? { ...args, path } : args,
      subagent,
      async run() {
        if (name === "znv_bash") await turn.pause(PAUSES_PER_COMMAND);
        if (delegates) await take(delegates.steps, newId(`agent_${delegates.role}`));
        if (writes !== undefined) await files.write(path, Buffer.from(writes));
        if (deletes) await files.delete(deletes);
        if (result !== undefined) return result;
        return Buffer.from((await files.read(path)).content, "base64").toString();
      },
    });
  }

  async function take(steps: readonly Step[], subagent?: string): Promise<void> {
    for (const step of steps) {
      if (typeof step === "string") await (subagent ? turn.report(step, subagent) : turn.say(step));
      else if ("name" in step) await call(step, subagent);
      else await turn.together(step.map((each) => () => call(each, subagent)));
      if (subagent) continue;
      await turn.record.writeUsage();
      const message = await turn.hear();
      if (message) await turn.say(`I take this into account from here on: “${message}”`);
    }
  }
  return take;
}
