/*
 * Checks that a link to a recorded attempt is read exactly or refused: first the raw query alone,
 * then the router's parameters compared with that query and with the section that is open.
 */
import { expect, test } from "vitest";
import {
  readWorkbenchAttemptSearch,
  readWorkbenchAttemptSnapshot,
  workbenchAttemptParams,
} from "./workbenchAttempts";

/**
 * The default item "t+1" decodes to "t 1", the id in `target`, so these cases also cover "+" as a
 * space.
 */
const query = (revision = "3", item = "t+1") =>
  `workItemId=${item}&workItemRevision=${revision}&attemptId=a`;
const target = { workItemId: "t 1", workItemRevision: 3, attemptId: "a" };
const params = workbenchAttemptParams(target);

// "%E0" is an incomplete UTF-8 sequence, and a leading "?" becomes part of the first key, which
// then matches none of the three.
test.each([
  query("03"),
  query("0"),
  query("9007199254740992"),
  query("3", "%E0"),
  query("3", "\ud800"),
  `?${query()}`,
  `${query()}&x=1`,
  "attemptId=a&attemptId=a&workItemId=t",
  "workItemId&workItemRevision=3&attemptId=a",
])("%s does not name one exact attempt", (text) => {
  expect(readWorkbenchAttemptSearch(text).kind).toBe("invalid");
});

test.each([
  [params, "work", query(), { kind: "target", target }],
  [params, "work", null, { kind: "target", target }],
  [{ workItemId: "t" }, "map", "other=1", { kind: "none" }],
  [{}, "work", "attempt%49d=a", { message: expect.stringContaining("changing its identity") }],
  [params, "work", query("4"), { message: expect.stringContaining("changing its identity") }],
  [params, "map", null, { message: "An exact execution link opens in Tasks." }],
  [{ attemptId: "a" }, "work", null, { message: expect.stringContaining("needs an exact task") }],
])("parameters %o in section %s are checked against the query %s", (routed, section, raw, read) => {
  expect(readWorkbenchAttemptSnapshot(routed, section, raw)).toMatchObject(read);
});
