/*
 * Maps the HTTP calls for listing, marking and answering notifications onto the human tasks of the
 * requesting account's machine, which hold all the state.
 */
import * as v from "valibot";
import type { AccountRoutes } from "../sessions/routes";
import type { HumanTasks } from "./humanTasks";

/**
 * Strict, so a body with any further key fails validation and never reaches `respond`, which
 * spreads the command.
 */
const commandSchema = v.strictObject({
  commandToken: v.string(),
  expectedVersion: v.number(),
  idempotencyKey: v.string(),
});

export const suiteNotificationRoutes: AccountRoutes<{
  readonly machine: { readonly humanTasks: HumanTasks };
}> = {
  "GET /v1/suite/notifications": ({ account }) => ({ items: account.machine.humanTasks.list() }),
  "POST /v1/suite/notifications/:id/ack": ({ account, param }) =>
    account.machine.humanTasks.mark(param("id"), "read"),
  "POST /v1/suite/notifications/:id/dismiss": ({ account, param }) =>
    account.machine.humanTasks.mark(param("id"), "dismissed"),
  "POST /v1/suite/notifications/actions": async ({ account, body }) =>
    account.machine.humanTasks.respond(await body(commandSchema)),
};
