/** What starting and resuming a session share: their owner and the way they send. */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { identityOf } from "@zanvo/zoda/records/ownerScope";

export type PostJson = (path: string, body: object) => Promise<Response>;

/** The host and account for which a launch began. Capture it before the first `await`. */
export interface LaunchOwner {
  /** The host can bind a request to an account. */
  readonly bindsIdentity: boolean;
  /** Null when the host binds requests but nobody is signed in. */
  readonly post: PostJson | null;
  isCurrent(): boolean;
}

export function captureLaunchOwner(): LaunchOwner {
  const { host, scope, isCurrent } = captureOwner();
  const identity = identityOf(scope);
  const fetchForIdentity = host?.api.fetchForIdentity?.bind(host.api);
  if (!fetchForIdentity) return { bindsIdentity: false, post: postJson, isCurrent };
  if (!identity) return { bindsIdentity: true, post: null, isCurrent };
  const post: PostJson = (path, body) => fetchForIdentity(identity, path, jsonPost(body));
  return { bindsIdentity: true, post, isCurrent };
}

export const postJson: PostJson = (path, body) => zanvoZodaFetch(path, jsonPost(body));

/** Fields whose value is undefined are left out. */
function jsonPost(body: object): RequestInit {
  return {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
}

/** Leaves null, false, zero and the empty string out of a request body. */
export function given<Value>(value: Value): Value | undefined {
  return value || undefined;
}

export function requiredEnvironmentId(id: unknown): string {
  const trimmed = typeof id === "string" ? id.trim() : "";
  if (!trimmed) throw new Error("execution_environment_id_required");
  return trimmed;
}
