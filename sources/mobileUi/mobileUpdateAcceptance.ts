import { isRecord } from "@zanvo/zoda/lib/records";
import { mobileUpdatesBridge } from "@zanvo/zoda/platform/updates/mobileUpdatesBridge";
import * as v from "valibot";
import { type CandidateFeedReference, isCandidateFeedReference } from "./published/publishedFeed";
import { isDigest, isRuntimeVersion, isToken, isUpdateId } from "./valueForms";

/** A native command to apply a mobile UI under acceptance testing, or to clear it. */
export type MobileUpdateAcceptanceCommand = AcceptanceApplyCommand | AcceptanceClearCommand;

/** Applies the release in `publishedFeed` if given, otherwise what the paired computer serves. */
export interface AcceptanceApplyCommand extends AcceptedUpdate {
  readonly action?: "apply";
  readonly phase: "candidate" | "rollback";
  readonly expectedRuntimeVersion?: string;
  readonly publishedFeed?: CandidateFeedReference;
  readonly launchMode?: "demo" | "run-here";
}

export interface AcceptanceClearCommand extends AcceptedUpdate {
  readonly action: "clear";
  readonly expectedRuntimeVersion: string;
}

interface AcceptedUpdate {
  readonly planSha256: string;
  readonly expectedUpdateId: string;
  readonly nonce: string;
}

const runtimeVersion = v.custom<string>(isRuntimeVersion);
/** A field that must be missing; even null is rejected. */
const absent = v.optional(v.never());

const updateSchema = v.object({
  planSha256: v.custom<string>(isDigest),
  expectedUpdateId: v.custom<string>((id) => isUpdateId(id) && id === id.toLowerCase()),
  nonce: v.custom<string>(isToken),
});
const clearSchema = v.object({
  ...updateSchema.entries,
  action: v.literal("clear"),
  expectedRuntimeVersion: runtimeVersion,
  phase: absent,
  publishedFeed: absent,
  launchMode: absent,
});
const applySchema = v.object({
  ...updateSchema.entries,
  action: v.optional(v.literal("apply")),
  phase: v.picklist(["candidate", "rollback"]),
  expectedRuntimeVersion: v.optional(runtimeVersion),
  publishedFeed: v.optional(v.custom<CandidateFeedReference>(isRecord)),
  launchMode: v.optional(v.picklist(["demo", "run-here"])),
});

/** Delivers each valid command to the listener and drops invalid ones. */
export function subscribeToMobileUpdateAcceptance(
  listener: (command: MobileUpdateAcceptanceCommand) => void,
): () => void {
  const subscription = mobileUpdatesBridge()?.addListener(
    "ZanvoMobileUpdateAcceptanceCommand",
    (payload) => {
      try {
        listener(parseMobileUpdateAcceptanceCommand(payload));
      } catch {
        // The native side expects no reply, so an invalid payload or a throwing listener is
        // ignored.
      }
    },
  );
  return () => subscription?.remove();
}

/** Runs `carryOut` for each command. The returned function unsubscribes and aborts the signal. */
export function carryOutMobileUpdateAcceptance(
  carryOut: (command: MobileUpdateAcceptanceCommand, signal: AbortSignal) => Promise<void>,
  onError: (error: Error) => void,
): () => void {
  const disposal = new AbortController();
  const { signal } = disposal;
  const unsubscribe = subscribeToMobileUpdateAcceptance(async (command) => {
    if (signal.aborted) return;
    try {
      await carryOut(command, signal);
    } catch (error) {
      if (!signal.aborted) onError(error instanceof Error ? error : new Error(String(error)));
    }
  });
  return () => {
    disposal.abort();
    unsubscribe();
  };
}

export function parseMobileUpdateAcceptanceCommand(raw: unknown): MobileUpdateAcceptanceCommand {
  if (v.is(clearSchema, raw)) {
    const { action, planSha256, expectedUpdateId, expectedRuntimeVersion, nonce } = raw;
    return { action, planSha256, expectedUpdateId, expectedRuntimeVersion, nonce };
  }
  if (v.is(applySchema, raw) && hasOwnFeed(raw)) return raw;
  throw new Error("Mobile update acceptance command is invalid.");
}

/** The feed belongs to the expected update, and only a published update can ask for a launch mode. */
function hasOwnFeed(command: v.InferOutput<typeof applySchema>): boolean {
  const { publishedFeed, expectedRuntimeVersion, expectedUpdateId, launchMode } = command;
  if (publishedFeed === undefined) return launchMode === undefined;
  return (
    expectedRuntimeVersion !== undefined &&
    isCandidateFeedReference(publishedFeed, expectedRuntimeVersion, expectedUpdateId)
  );
}
