/** Strict validation of the agent runtime that a session is bound to. */
import { isBoundedText, isRecord } from "@zanvo/zoda/lib/records";
import type { AgentRuntimeBinding } from "@zanvo/zoda/records/session";

/** The id of the built-in agent runtime. */
export const ZANVO_RUNTIME = "zanvo:agent";

const RUNTIME_ID = /^[A-Za-z0-9][\w.-]*:[A-Za-z0-9][\w.-]*$/;

/** Non-empty, without surrounding white space or control characters. */
export function isTrimmedText(value: unknown, maximum: number): value is string {
  return isBoundedText(value, maximum) && value === value.trim();
}

export function isRuntimeId(value: unknown): value is string {
  return isTrimmedText(value, 256) && RUNTIME_ID.test(value);
}

/** Null when there is no binding. Throws on an invalid one: guessing would run the wrong agent. */
export function normalizeAgentRuntimeBinding(value: unknown): AgentRuntimeBinding | null {
  if (value === undefined || value === null) return null;
  if (isRecord(value)) {
    const { runtimeId, configurationId, ...others } = value;
    if (isRuntimeId(runtimeId) && Object.keys(others).length === 0) {
      if (runtimeId !== ZANVO_RUNTIME) {
        if (isTrimmedText(configurationId, 512)) return { runtimeId, configurationId };
      } else if (configurationId === undefined || configurationId === null) {
        return { runtimeId, configurationId };
      }
    }
  }
  throw new Error("Invalid session runtime binding.");
}

export function isNativeRuntime(binding: AgentRuntimeBinding | null | undefined): boolean {
  return Boolean(binding) && binding?.runtimeId !== ZANVO_RUNTIME;
}
