/*
 * Checks that patchesOf cuts both patch formats by file into the same result, and that statsOf
 * counts the changed lines of what it returns. Paired inputs share one expected list, so a change
 * to a header pattern has to hold for Git's form and the agents' alike.
 */
import { expect, test } from "vitest";
import { statsOf } from "./editedFiles";
import { patchesOf } from "./patches";

test.each([
  ["Git", "--- a/gone.ts\n+++ /dev/null\n-1\n--- /dev/null\n+++ b/new.ts\n+2\n"],
  ["an agent", "*** Begin Patch\n*** Delete File: gone.ts\n-1\n*** Add File: new.ts\n+2"],
])("a patch by %s is cut by file, under the name that the file has or had", (_, patch) => {
  expect(patchesOf({ patch })).toEqual([
    { path: "gone.ts", kind: "delete", patch: "-1" },
    { path: "new.ts", kind: "edit", patch: "+2" },
  ]);
});

/**
 * An empty deleted file has no "---" or "+++" line, so its name can come only from this "diff"
 * line.
 */
const gitFile = (name: string, lines: string) => `diff --git a/${name} b/${name}\n${lines}`;

test.each([
  [
    "an agent",
    "*** Begin Patch\r\n*** Update File: a.ts\r\n*** Move to: src/a.ts\r\n@@\r\n-1\r\n+2\r\n*** End of File\r\n*** Delete File: old name.ts\r\n*** End Patch\r\n",
  ],
  [
    "Git",
    `diff --git a/a.ts b/src/a.ts
similarity index 90%
rename from a.ts
rename to src/a.ts
--- a/a.ts
+++ b/src/a.ts
@@
-1
+2
${gitFile("old name.ts", "deleted file mode 100644\nindex e69de29..0000000\n")}`,
  ],
])("%s moves a file and deletes one without showing its lines", (_, patch) => {
  expect(patchesOf({ patch })).toEqual([
    { path: "a.ts", kind: "move", movePath: "src/a.ts", patch: "@@\n-1\n+2" },
    { path: "old name.ts", kind: "delete", patch: "" },
  ]);
});

// Removing "-- Per day" writes "--- Per day". The next line starts with "+-- " and not "+++ ", so
// it counts as 1 deletion.
test("a removed comment of SQL counts as a removed line, and the header of a patch does not", () => {
  const patch = "--- a/sum.sql\n+++ b/sum.sql\n@@\n--- Per day\n+-- Per order\n+select 1";
  const stats = patchesOf({ path: "sum.sql", patch }).map(statsOf);
  expect(stats).toEqual([{ additions: 2, deletions: 1 }]);
});
