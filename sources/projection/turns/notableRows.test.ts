/*
 * Checks the one-line titles of transcript rows. commandNotableKind picks a kind from a command
 * line, notableRow builds toned title segments from kind, input, result and state, and
 * ordinaryToolTitle words the titles of ordinary tools. titleOf joins the segments into one
 * string, so a single comparison covers both wording and tone, and an expected undefined means
 * that the call gets no row.
 */
import { expect, it } from "vitest";
import { commandNotableKind } from "./notableCommands";
import { type NotableRow, notableRow } from "./notableRows";
import { ordinaryToolTitle } from "./toolTitles";

/** A toned segment reads as "[good:text]". */
function titleOf(row: NotableRow | null): string | undefined {
  return row?.title.map(({ text, tone }) => (tone ? `[${tone}:${text}]` : text)).join("");
}

// In the first case the assignment is removed before the filter for "cd", so "cd app" drops out
// and the push gives the title. "zndt exec" runs a test just behind "--"; without it there is no
// inner command to recognise. "zndt constructor" guards the lookup against names that each object
// inherits. In the vitest output the colour codes are skipped and the count comes from the line
// "Tests", 26, not from "Test Files", 1.
it.each<[string, unknown, string | undefined]>([
  ["FOO=1 cd app && git push -u origin 'main'", "", "Push main"],
  ["git checkout -b feature", "", "Create branch feature"],
  ["git checkout -- notes.txt", "", undefined],
  ["git switch main", "", "Switch branch main"],
  ["git checkout shop.ts", "", undefined],
  ["git checkout src/shop", "Updated 1 path from the index", undefined],
  ["git checkout fix/1.2", "Switched to branch 'fix/1.2'", "Switch branch fix/1.2"],
  ["git switch -c fix origin/main", "", "Create branch fix"],
  ["git push -d origin fix", "", undefined],
  ["git push --dry-run", "", undefined],
  ["git -C ../shop push origin fix 2>&1", "", "Push fix"],
  ["git merge --no-ff feature", "", "Merge feature"],
  ["git merge fix -m 'Merge it'", "", "Merge fix"],
  ["git merge --abort", "", undefined],
  ["git branch -D feature", "", "Delete branch feature"],
  ["git worktree add ../wt feature", "", "Create worktree ../wt on feature"],
  ["git worktree add -b fix ../wt origin/main", "", "Create worktree ../wt on fix"],
  [
    'git add . && git commit -m "Fix; it"',
    { stdout: "[main abc1234] Fix" },
    "Committed abc1234 Fix; it",
  ],
  ["git commit -am 'It'\\''s done\n\nReally.'", "", "Committed It's done"],
  ["git commit -qm 'Use `cut`'", "", "Committed Use `cut`"],
  ['git commit -m "$(evil.sh)"', "[main abc1234] Fix", "Committed abc1234 $(evil.sh)"],
  ["git commit -m @'\nFix\n\nIt.\n'@", "", "Committed Fix"],
  ["git commit --amend --no-edit", "[main (root-commit) abc1234] Fix", "Committed abc1234 Fix"],
  [
    `git commit -m "$(cat <<'EOF'\nSay "hi"; wave\n\nTwice.\nEOF\n)"`,
    "",
    'Committed Say "hi"; wave',
  ],
  ["zndt --lane 3 lease", "", "Leased slot lane 3"],
  ["zndt release", "Slot: s-12", "Released slot s-12"],
  ["zndt constructor", "", undefined],
  ["python3 tools/zndt.py exec -- npm test", "", "Test npm test"],
  ["zndt exec npm test", "", undefined],
  ["npx --yes vitest run", { exitZoda: 1 }, "Test npx --yes vitest run · [bad:failed]"],
  [
    "dotnet test",
    "Failed: 2, Passed: 10",
    "Tests · dotnet test · [good:10 passed] · [bad:2 failed]",
  ],
  [
    "cargo test",
    { output: "12 passed; 0 failed", exit_zoda: 1 },
    "Tests · cargo test · [good:12 passed] · [bad:failed]",
  ],
  [
    "vitest",
    " Test Files  1 passed (1)\n\u001B[2m      Tests \u001B[22m \u001B[31m2 failed\u001B[39m | 26 passed (28)",
    "Tests · vitest · [good:26 passed] · [bad:2 failed]",
  ],
  ["tsc --version", "", undefined],
  [`tsc ${"x".repeat(70)}`, "", `Build · tsc ${"x".repeat(55)}… · [good:passed]`],
])("titles the command %j", (command, result, title) => {
  // A command without a kind still goes through notableRow, so undefined can come from either
  // step. "git checkout src/shop" needs the second one, as its result shows that files were
  // restored and no branch was switched.
  const kind = commandNotableKind(command) ?? "";
  expect(titleOf(notableRow(kind, null, JSON.stringify({ command }), result, "completed"))).toBe(
    title,
  );
});

it.each([
  ["running", "Build · tsc"],
  ["error", "Build · tsc · [bad:failed]"],
])("does not report a build in the state %s as passed", (state, title) => {
  expect(titleOf(notableRow("build", null, { command: "tsc" }, null, state))).toBe(title);
});

// A blank title or name gives way to the next field, here the schedule's id or the key. A long
// reason is cut to 60 characters, 59 and the ellipsis, and a secret's value stays out of the
// title.
it.each<[string, object, string]>([
  ["message-sent", { sessionId: "s1", message: "hello" }, "Sent message to Helper “hello”"],
  [
    "child-permission",
    { sessionId: "s2", decision: "allow_for_session" },
    "Allowed child for the session",
  ],
  ["child-permission", { sessionId: "s1", decision: "deny" }, "Denied Helper"],
  ["child-cancel", { reason: "x".repeat(61) }, `Cancelled child ${"x".repeat(59)}…`],
  ["schedule-cancel", { title: " ", scheduleId: "nightly" }, "Cancelled schedule nightly"],
  ["task-merge", { workItemId: "A", targetWorkItemId: "B" }, "Merged task A into B"],
  ["task-create", { items: [1, 2] }, "Created 2 tasks"],
  ["secret", { name: " ", key: "DB", value: "hunter2" }, "Used secret DB name only"],
])("titles the work tool %s", (kind, input, title) => {
  const labelFor = (id: string) => (id === "s1" ? "Helper" : null);
  expect(titleOf(notableRow(kind, null, input, null, "completed", labelFor))).toBe(title);
});

it.each<[string, unknown, string | null]>([
  ["read", { path: "src/main.c", offset: 10, limit: 20 }, "Read main.c lines 10–29"],
  ["read", { file_path: "a\\b\\", limit: 1 }, "Read b line 1"],
  ["read", "not JSON", "Read"],
  ["search", { query: "x", glob: "*.ts" }, "Search “x” in *.ts"],
  ["edit", { path: "main.c", new_string: "a\nb\nc\n", old_string: "a\nb" }, "Edit main.c +3 −2"],
  ["command", { cmd: `a\n ${"b".repeat(120)}` }, `Run a ${"b".repeat(88)}`],
  ["other", {}, null],
])("titles the ordinary tool %s (%#)", (kind, input, title) => {
  expect(ordinaryToolTitle(kind, input)).toBe(title);
});

it("gives a call no row if its kind is no text", () => {
  const kind = undefined as unknown as string;
  expect(notableRow(kind, null, { command: "ls" }, null, "completed")).toBeNull();
});

// The quoted line break makes the pattern for zndt fail after all the blanks, which forces it to
// try shorter runs. No time is measured, so slow matching would show as a test that takes far too
// long.
it("reads a command with a long run of blanks in linear time", () => {
  expect(commandNotableKind(`zndt${" ".repeat(400_000)}"\n"`)).toBeNull();
});
