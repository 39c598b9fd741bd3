/** The cost or token limit that a service notice reports as reached. */
import { lookUp } from "@zanvo/zoda/lib/records";
import type { SessionLimit } from "@zanvo/zoda/records/storeMessage";
import * as v from "valibot";

const SOURCE_LABELS: Readonly<Record<SessionLimit["source"], string>> = {
  session_setting: "Limit set by the session setting",
  parent_session: "Limit set by the parent session",
  account_budget: "Limit set by the account budget",
  runtime_default: "Limit set by the runtime default",
};

/**
 * A limit of 0 is refused while a use of 0 is accepted, so a reader may divide by the limit.
 */
const SessionLimitSchema = v.object({
  kind: v.picklist(["cost", "tokens"]),
  used: v.pipe(v.number(), v.finite(), v.minValue(0)),
  limit: v.pipe(v.number(), v.finite(), v.gtValue(0)),
  source: v.picklist(["session_setting", "parent_session", "account_budget", "runtime_default"]),
  scope: v.picklist(["session", "child"]),
});

/**
 * One bad field turns the whole value into null. Parsing after the check yields a new object
 * without the keys that the schema does not name.
 */
export function readSessionLimit(value: unknown): SessionLimit | null {
  return v.is(SessionLimitSchema, value) ? v.parse(SessionLimitSchema, value) : null;
}

export function limitSourceLabel(source: string): string | undefined {
  return lookUp(SOURCE_LABELS, source);
}

/** The raised cost limit to offer, in US dollars. */
export function doubledLimitUsd({ limit, used = 0 }: { limit: number; used?: number }): number {
  // Doubling starts from the larger amount, so the offer exceeds what is already spent: limit 5
  // and used 7.504 give 15.008, rounded to 15.01.
  return Math.round(Math.max(limit, used) * 2 * 100) / 100;
}
