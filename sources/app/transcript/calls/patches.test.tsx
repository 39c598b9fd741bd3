import { expect, test } from "vitest";
import { patchesOf } from "./patches";

test.each([
  ["Git", "--- a/gone.ts\n+++ /dev/null\n-1\n--- /dev/null\n+++ b/new.ts\n+2\n"],
  ["an agent", "*** Begin Patch\n*** Delete File: gone.ts\n-1\n*** Add File: new.ts\n+2"],
])("a patch by %s is cut by file, under the name that the file has or had", (_, patch) => {
  expect(patchesOf({ patch })).toEqual([
    { path: "gone.ts", patch: "-1" },
    { path: "new.ts", patch: "+2" },
  ]);
});
