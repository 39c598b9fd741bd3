/** Strict validation of what runtime discovery reports for an execution environment. */
import { isDistinct } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import {
  isRuntimeId,
  isTrimmedText,
  normalizeAgentRuntimeBinding,
  ZANVO_RUNTIME,
} from "./agentRuntimeBinding";

/**
 * The schema requires exactly these keys, so a response that lacks one or adds another is
 * rejected. A new name here must therefore be reported for each runtime.
 */
const RUNTIME_CAPABILITIES = [
  "exactResume",
  "approvals",
  "userInput",
  "cancellation",
  "modelSelection",
  "zanvoComposition",
  "projectIntelligence",
  "workflowTurns",
  "attachments",
  "steering",
  "checkpoints",
  "teams",
  "modelCallUsage",
] as const;

/**
 * The key type admits null and undefined so that an absent reason can be looked up directly; it
 * finds no entry and gets the general sentence.
 */
const UNAVAILABLE_REASONS = new Map<string | null | undefined, string>([
  ["authentication_required", "Sign in to this runtime on the selected host."],
  ["runtime_not_installed", "Install this runtime on the selected host."],
  [
    "runtime_credentials_configured_not_verified",
    "Credentials are configured; access has not been verified.",
  ],
  ["execution_host_unavailable", "The execution host is unavailable."],
  [
    "runtime_configuration_changed",
    "The runtime installation changed. Review its configuration on this host.",
  ],
]);

const INVALID_RESPONSE = "Runtime discovery returned an invalid response.";

const text = (maximum: number) => v.custom<string>((value) => isTrimmedText(value, maximum));
/**
 * A missing field becomes null, but a present one of the wrong form still fails.
 */
const optionalText = (maximum: number) => v.nullish(text(maximum), null);

/**
 * Unknown fields are dropped from the output, except among the capabilities, where they are an
 * error.
 */
const availabilitySchema = v.object({
  runtime: v.object({
    id: v.custom<string>(isRuntimeId),
    familyId: text(256),
    displayName: text(256),
    implementationId: text(256),
    contractVersion: v.literal("zanvo.agent-runtime.v1"),
    authenticationMethods: v.pipe(v.array(text(128)), v.maxLength(32)),
    capabilities: v.strictObject(v.entriesFromList(RUNTIME_CAPABILITIES, v.boolean())),
  }),
  configurationId: optionalText(512),
  available: v.boolean(),
  reason: optionalText(256),
  version: optionalText(128),
  authentication: optionalText(256),
  models: v.pipe(
    v.array(v.object({ id: text(256), label: text(256) })),
    v.maxLength(256),
    v.check((models) => isDistinct(models.map(({ id }) => id))),
  ),
});

const discoverySchema = v.pipe(v.array(availabilitySchema), v.maxLength(64));

export type AgentRuntimeAvailability = v.InferOutput<typeof availabilitySchema>;

/**
 * Accepts or rejects the response as a whole: first its shape, then each entry's binding, then the
 * uniqueness of the bindings. One bad entry discards the list.
 */
export function validateAgentRuntimeAvailability(response: unknown): AgentRuntimeAvailability[] {
  // The first issue is enough, since the details do not reach the error message.
  const parsed = v.safeParse(discoverySchema, response, { abortEarly: true });
  if (!parsed.success) throw new Error(INVALID_RESPONSE);
  const entries = parsed.output;

  for (const { runtime, configurationId, available } of entries) {
    const isBuiltIn = runtime.id === ZANVO_RUNTIME;
    // A runtime that is not installed has no configuration yet, so it forms no binding.
    if (available || configurationId !== null || isBuiltIn) {
      // Called only for its throw. An available external runtime without a configuration ID fails
      // here, as does the built-in one with an ID.
      normalizeAgentRuntimeBinding({ runtimeId: runtime.id, configurationId });
    }
    // The built-in runtime must report this capability, and the others must not.
    if (runtime.capabilities.zanvoComposition !== isBuiltIn) throw new Error(INVALID_RESPONSE);
  }
  // A runtime may appear several times with different configurations, but not twice with the same
  // pair. JSON keeps null apart from the text "null".
  const bindings = entries.map((entry) =>
    JSON.stringify([entry.runtime.id, entry.configurationId]),
  );
  if (!isDistinct(bindings)) throw new Error(INVALID_RESPONSE);
  return entries;
}

export function runtimeUnavailableReason(reason?: string | null): string {
  return UNAVAILABLE_REASONS.get(reason) ?? "This runtime is unavailable on the selected host.";
}
