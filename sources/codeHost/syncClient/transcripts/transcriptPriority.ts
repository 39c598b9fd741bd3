/** Holds secondary requests back while any transcript of the process loads for the first time. */

export const SECONDARY_REQUEST_MAX_DEFER_MS = 3000;

const MACHINE_READ = /^\/v1\/machines\/[^/?]+\/(?:git-status|list-directory)(?:[/?]|$)/;
const SECONDARY_GETS = [
  MACHINE_READ,
  /^\/v1\/sessions(?:\?|$)/,
  /^\/v1\/agent-sessions\/[^/?]+\/checkpoints\//,
  /^\/v1\/(?:analytics|llm)\//,
  /^\/v1\/(?:kv|devices\/self\/heartbeat|execution-environments|integrations|account\/defaults|workspaces)(?:[/?]|$)/,
  /^\/v1\/machines(?:\?|$)/,
];

const foregroundLoads = new Set<object>();
const heldRequests = new Set<() => void>();

/** Returns the function that ends the load. */
export function beginForegroundTranscriptLoad(): () => void {
  const load = {};
  foregroundLoads.add(load);
  return () => {
    if (!foregroundLoads.delete(load) || foregroundLoads.size > 0) return;
    for (const release of [...heldRequests]) release();
  };
}

export function isSecondarySessionRequest(path: string, method = "GET"): boolean {
  const verb = method.toUpperCase();
  if (verb === "POST") return MACHINE_READ.test(path);
  return verb === "GET" && SECONDARY_GETS.some((pattern) => pattern.test(path));
}

export async function waitForTranscriptPriority(
  path: string,
  method = "GET",
  maxDeferMs = SECONDARY_REQUEST_MAX_DEFER_MS,
): Promise<void> {
  if (foregroundLoads.size === 0 || !isSecondarySessionRequest(path, method)) return;
  await new Promise<void>((resolve) => {
    const timer = setTimeout(release, maxDeferMs);
    function release(): void {
      clearTimeout(timer);
      heldRequests.delete(release);
      resolve();
    }
    heldRequests.add(release);
  });
}

/** Requests that are held right now still go out when their own timers fire. */
export function resetTranscriptPriority(): void {
  foregroundLoads.clear();
  heldRequests.clear();
}
