/*
 * Checks the import rules between the source folders by passing `violationsOf` a path and a line
 * of source text, then comparing the messages it returns with the expected one.
 */
import { expect, test } from "vitest";
import { violationsOf } from "./layers.mjs";

// The same import of `server/requests` is allowed from `sources/host/multiDevice` but not from
// `sources/host/http.ts`, so the verdict depends on more than the top folder. Type-only imports,
// re-exports and dynamic imports count too.
test.each([
  ["sources/server/a.ts", 'import { b } from "@zanvo/zoda/host/http";', null],
  ["sources/ui/controls/menus/a.ts", 'import { b } from "../lists/b";', null],
  ["sources/host/multiDevice/a.ts", 'import { b } from "@zanvo/zoda/server/requests";', null],
  ["sources/lib/a.test.ts", 'import { b } from "@zanvo/zoda/phone/b";', null],
  ["sources/host/http.ts", 'import { b } from "@zanvo/zoda/server/requests";', "higher layer"],
  ["sources/host/http.ts", 'import type { B } from "@zanvo/zoda/providers/b";', "higher layer"],
  ["sources/settings/a.ts", 'export * from "../gate/b";', "higher layer"],
  ["sources/hooks/a.ts", 'const load = () => import("@zanvo/zoda/host");', "higher layer"],
  ["sources/gate/a.ts", 'import "@zanvo/zoda/phone/entry";', "entry point"],
  ["sources/gate/a.ts", 'import { b } from "@zanvo/zoda/host/testing/testHost";', "tests only"],
  ["sources/gate/a.ts", 'import { b } from "../../dev/platform/main";', "no layer"],
  ["sources/newFolder/a.ts", "export {};", "no layer covers"],
  ["packages/sync/src/a.ts", 'import { b } from "@zanvo/zoda/platform/links";', "not available"],
  ["sources/lib/a.ts", 'import { View } from "react-native";', "UI library"],
])("%s with `%s`", (file, source, violation) => {
  // Comparing the whole array makes a second, unexpected violation fail the row; null demands an
  // empty list.
  expect(violationsOf(file, source)).toEqual(violation ? [expect.stringContaining(violation)] : []);
});
