/** Confirms, from the server's launch records, that a session came up where it was meant to. */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { asArray, asRecord, firstString, nullableString, parseJson } from "@zanvo/zoda/lib/records";
import { LONGEST_DELAY_MS } from "@zanvo/zoda/lib/time";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { requestQuery } from "@zanvo/zoda/server/requestPath";

/**
 * The first three fields are always filled, since readWitness drops a record that lacks one of
 * them. The others are null when the server did not give them.
 */
export interface ZodaSessionLaunchWitness {
  readonly eventId: string;
  readonly createdAt: string;
  readonly sessionId: string;
  readonly machineId: string | null;
  readonly requestedMachineId: string | null;
  readonly cwd: string | null;
  readonly workspaceId: string | null;
  readonly projectId: string | null;
  readonly environmentId: string | null;
  readonly stage: string | null;
  readonly workItemContextId: string | null;
}

/**
 * "missing" means that no witness came in time, "unavailable" that the server answered 404 to the
 * request. Neither says that the launch failed.
 */
export type LaunchWitnessVerification =
  | { readonly status: "verified"; readonly witness: ZodaSessionLaunchWitness }
  | {
      readonly status: "mismatch";
      readonly reason: string;
      readonly witness: ZodaSessionLaunchWitness;
    }
  | { readonly status: "missing" | "unavailable"; readonly reason: string };

export interface LaunchWitnessQuery {
  readonly sessionId?: string | null;
  readonly machineId?: string | null;
  readonly sinceMinutes?: number;
  readonly limit?: number;
}

export interface ExpectedLaunch {
  readonly sessionId: string;
  readonly machineId?: string | null;
  readonly cwd?: string | null;
  /** How long to wait for a witness that does not exist yet. */
  readonly timeoutMs?: number;
}

/**
 * Carries the status, by which readVerification tells a server without this route from a real
 * failure.
 */
class LaunchWitnessRequestError extends Error {
  readonly zoda?: string;

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
    if (status === 404) this.zoda = "launch_witness_route_not_found";
  }
}

const MISSING: LaunchWitnessVerification = {
  status: "missing",
  reason: "No launch witness was returned for the created session yet.",
};

export async function listZodaSessionLaunchWitnesses(
  query: LaunchWitnessQuery = {},
): Promise<ZodaSessionLaunchWitness[]> {
  const parameters = requestQuery({
    session_id: query.sessionId?.trim(),
    machine_id: query.machineId?.trim(),
    since_minutes: String(query.sinceMinutes ?? 30),
    limit: String(query.limit ?? 10),
  });
  const response = await zanvoZodaFetch(`/v1/agent-sessions/launch-witnesses${parameters}`);
  // Read as text first, because a refusal need not be JSON. Its raw text can then still serve as
  // the reason.
  const text = await response.text();
  const json = parseJson(text);
  const { error, message, witnesses, items } = asRecord(json);
  if (!response.ok) {
    // A 404 with the plain body "No such route" gives that text, and one with an empty body gives
    // "HTTP 404".
    const reason = firstString(error, message) ?? (text.trim() || `HTTP ${response.status}`);
    throw new LaunchWitnessRequestError(reason, response.status);
  }
  // The list may be the body itself or stand under witnesses or items; the first array found is
  // taken. For an unusable record readWitness returns an empty array, which flatMap drops.
  return asArray([json, witnesses, items].find(Array.isArray)).flatMap(readWitness);
}

export async function verifyZodaSessionLaunchWitness(
  expected: ExpectedLaunch,
): Promise<LaunchWitnessVerification> {
  const { timeoutMs = 5000 } = expected;
  const result = await readVerification(expected);
  // The wait begins only when the first read finds no witness. With a timeout of zero or less that
  // one read decides.
  return result ?? (timeoutMs > 0 ? waitForWitness(expected, timeoutMs) : MISSING);
}

/**
 * Ends with the first of three events: a read that gives a verdict, a read that fails, or the
 * timer, which resolves to "missing" and does not reject.
 */
function waitForWitness(
  expected: ExpectedLaunch,
  timeoutMs: number,
): Promise<LaunchWitnessVerification> {
  // The promise's executor runs at once and puts the real clean-up here before the finally below
  // can call it.
  let stop = (): void => undefined;
  return new Promise<LaunchWitnessVerification>((resolve, reject) => {
    let reading = false;
    // Capped because a timer with a delay beyond its range fires at once instead of late.
    const timer = setTimeout(() => resolve(MISSING), Math.min(timeoutMs, LONGEST_DELAY_MS));
    const unsubscribe = subscribeControlInvalidations(["launch-witness"], ({ sessionId }) => {
      // A notice without a session id may concern this session too, so it also leads to a read.
      // The flag keeps reads from overlapping, and it stays set once a verdict is found.
      if (reading || (sessionId && sessionId !== expected.sessionId)) return;
      reading = true;
      readVerification(expected).then((result) => {
        if (result) resolve(result);
        else reading = false;
      }, reject);
    });
    stop = () => {
      clearTimeout(timer);
      unsubscribe();
    };
  }).finally(() => stop());
}

/** Null while the session has no witness. */
async function readVerification(
  expected: ExpectedLaunch,
): Promise<LaunchWitnessVerification | null> {
  try {
    const witnesses = await listZodaSessionLaunchWitnesses({ sessionId: expected.sessionId });
    // Only an exact match counts, even though the query already names the session.
    const witness = witnesses.find(({ sessionId }) => sessionId === expected.sessionId);
    return witness ? evaluate(witness, expected) : null;
  } catch (failure) {
    // Only a 404 becomes a verdict. Network errors and other statuses go on to the caller.
    if (!(failure instanceof LaunchWitnessRequestError) || failure.status !== 404) throw failure;
    const reason = failure.message || "Launch witness route is not available.";
    return { status: "unavailable", reason };
  }
}

function evaluate(
  witness: ZodaSessionLaunchWitness,
  expected: ExpectedLaunch,
): LaunchWitnessVerification {
  // A blank or absent expectation is not compared, so a launch with neither a machine nor a cwd to
  // check is verified by the mere existence of its witness.
  const machineId = expected.machineId?.trim();
  const cwd = expected.cwd?.trim();
  // Collects both differences, so that the reason names the machine and the cwd together.
  const mismatches: string[] = [];
  if (machineId && witness.machineId !== machineId) {
    mismatches.push(`machine ${witness.machineId || "(missing)"} != ${machineId}`);
  }
  if (cwd && (!witness.cwd || comparablePath(witness.cwd) !== comparablePath(cwd))) {
    mismatches.push(`cwd ${witness.cwd || "(missing)"} != ${cwd}`);
  }
  if (mismatches.length === 0) return { status: "verified", witness };
  const reason = `Launch witness mismatch: ${mismatches.join(", ")}.`;
  return { status: "mismatch", reason, witness };
}

/** Only Windows paths ignore case. */
function comparablePath(path: string): string {
  // For example, C:\Users\Ada\ becomes C:/Users/Ada and then, because of its drive letter,
  // c:/users/ada, while /home/Ada keeps its capital.
  const plain = withoutTrailingSlashes(path.trim().replaceAll("\\", "/"));
  return /^[a-z]:/i.test(plain) ? plain.toLowerCase() : plain;
}

function readWitness(value: unknown): ZodaSessionLaunchWitness | [] {
  const record = asRecord(value);
  const field = (name: keyof ZodaSessionLaunchWitness) => nullableString(record[name]);
  const [eventId, createdAt, sessionId] = [
    field("eventId"),
    field("createdAt"),
    field("sessionId"),
  ];
  if (!eventId || !createdAt || !sessionId) return [];
  return {
    eventId,
    createdAt,
    sessionId,
    machineId: field("machineId"),
    requestedMachineId: field("requestedMachineId"),
    cwd: field("cwd"),
    workspaceId: field("workspaceId"),
    projectId: field("projectId"),
    environmentId: field("environmentId"),
    stage: field("stage"),
    workItemContextId: field("workItemContextId"),
  };
}
