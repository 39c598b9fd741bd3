/** The messages that a window and the account session worker exchange. */
import type {
  AccountAuthority,
  AccountSessionMaterial,
  PreparedSessionProof,
} from "@zanvo/zoda/authV3/session/accountSessionAgentTypes";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import * as v from "valibot";

export type { AccountAuthority };
export type UnlockedAccountMaterial = AccountSessionMaterial;
export type PreparedBrowserSession = PreparedSessionProof;

/** The worker is deployed separately, so it may report a state that this build does not know. */
export type AccountSessionState =
  | "booting"
  | "authenticating"
  | "hydrating"
  | "ready"
  | "locking"
  | "locked"
  | "error"
  | (string & {});

/** The worker's state as every window sees it. */
export interface AccountSessionSnapshot {
  readonly state: AccountSessionState;
  readonly profileId: string | null;
  readonly accountId: string | null;
  readonly accountName: string | null;
  readonly serverUrl: string | null;
  /** The response of GET /v3/bootstrap. The account runtime validates it. */
  readonly bootstrap: UnknownRecord | null;
  readonly error: string | null;
}

export type AccountLockReason =
  | "locked"
  | "manual"
  | "account-transition"
  | "account-follow"
  | "stale-profile-prune"
  | "unlock-failed"
  | "unlock-retry-failed"
  | "account-creation-failed"
  | "account-recovery-failed"
  | "device-pairing-failed"
  | "other-window";

export interface RequestToAuthorize {
  /** In upper case. */
  readonly method: string;
  /** Path and query, exactly as they are sent. */
  readonly target: string;
  /** Standard base64 of the body; empty without one. */
  readonly body: string;
  readonly expectedAuthority?: AccountAuthority;
}

/** Leaves the worker's state alone, so it is safe to send twice. */
export type WorkerQuery =
  | { readonly command: "status" | "runtime-material" }
  | { readonly command: "authorize-request"; readonly payload: RequestToAuthorize };

/** Changes the worker's state, so it is never resent. */
export type WorkerTransition =
  | {
      readonly command: "prepare-session" | "unlock" | "adopt-created-account";
      readonly payload: UnlockedAccountMaterial;
    }
  | { readonly command: "abort-prepared-session" }
  | { readonly command: "lock"; readonly payload: { readonly reason: AccountLockReason } };

export type WorkerCommand = WorkerQuery | WorkerTransition;

export function emptySnapshot(state: AccountSessionState): AccountSessionSnapshot {
  return {
    state,
    profileId: null,
    accountId: null,
    accountName: null,
    serverUrl: null,
    bootstrap: null,
    error: null,
  };
}

/** While the worker renews a session, the snapshot keeps the identity of the open account. */
export function isRenewalState(state: AccountSessionState): boolean {
  return state === "authenticating" || state === "hydrating";
}

export function isLockState(state: AccountSessionState): boolean {
  return state === "locking" || state === "locked";
}

const textOrNull = v.nullish(v.string(), null);

const snapshotSchema = v.object({
  state: v.string(),
  profileId: textOrNull,
  accountId: textOrNull,
  accountName: textOrNull,
  serverUrl: textOrNull,
  bootstrap: v.nullish(v.custom<UnknownRecord>(isRecord), null),
  error: textOrNull,
});

const materialSchema = v.object({
  profileId: v.string(),
  serverUrl: v.string(),
  serverIdentity: v.string(),
  accountId: v.string(),
  accountName: v.string(),
  signingSeed: v.string(),
  signingPublicKey: v.string(),
  accountContentKey: v.string(),
  protection: v.picklist(["device", "pin", "passkey"]),
});

const preparedSessionSchema = v.object({
  proofPublicKey: v.string(),
  sessionTimestampMs: v.number(),
  sessionSignature: v.string(),
});

const stateEventSchema = v.object({ event: v.literal("state"), snapshot: snapshotSchema });

const nativeFetchSchema = v.object({
  event: v.literal("native-fetch"),
  requestId: v.pipe(v.number(), v.safeInteger()),
  request: v.looseObject({
    url: v.string(),
    method: v.string(),
    headers: v.array(v.tuple([v.string(), v.string()])),
    bodyBase64: v.nullable(v.string()),
    credentials: v.picklist(["include", "omit"]),
  }),
});

const replySchema = v.object({
  id: v.number(),
  ok: v.optional(v.unknown()),
  result: v.optional(v.unknown()),
  error: v.fallback(v.optional(v.string(), ""), ""),
});

const workerMessageSchema = v.union([nativeFetchSchema, stateEventSchema, replySchema]);

export type NativeFetchEvent = v.InferOutput<typeof nativeFetchSchema>;
export type WorkerReply = v.InferOutput<typeof replySchema>;
export type WorkerMessage = v.InferOutput<typeof workerMessageSchema>;

/** Null for a message that the window ignores. */
export function parseWorkerMessage(data: unknown): WorkerMessage | null {
  const message = v.safeParse(workerMessageSchema, data);
  return message.success ? message.output : null;
}

export const WORKER_OPERATION_FAILED = "Account session operation failed.";

function resultParser<Schema extends v.GenericSchema>(schema: Schema) {
  return (result: unknown): v.InferOutput<Schema> => {
    const parsed = v.safeParse(schema, result);
    // Valibot's own error quotes the input, which may hold keys.
    if (!parsed.success) throw new Error(WORKER_OPERATION_FAILED);
    return parsed.output;
  };
}

export const parseSnapshot: (result: unknown) => AccountSessionSnapshot =
  resultParser(snapshotSchema);
export const parseRuntimeMaterial = resultParser(v.nullish(materialSchema, null));
export const parsePreparedSession = resultParser(preparedSessionSchema);
export const parseAuthorizationHeaders = resultParser(v.record(v.string(), v.string()));
