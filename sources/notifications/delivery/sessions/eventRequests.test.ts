import { expect, test } from "vitest";
import { ordinarySessionRequest } from "./eventRequests";

test("a background command that failed is reported as an error", () => {
  const event = { id: "background-command:1", category: "task.done", kind: "success" };
  const kindAfter = (body: string) => ordinarySessionRequest("sess_1", { ...event, body }).kind;
  expect(["ls\nExit code: 0", "ls\nExit code: 1"].map(kindAfter)).toEqual(["success", "error"]);
});
