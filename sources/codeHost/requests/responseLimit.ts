import { linkAbort, raceWithSignal } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { requestError } from "./responseErrors";

/** Long enough to start a session, for which the server prepares a folder and an agent. */
const START_LIMIT_MS = 120_000;
/** The user waits for these, and on a dead connection only the limit ends the wait. */
const QUICK_LIMIT_MS = 30_000;
/** Some 10 kB of a long message leave each second, even over a slow line. */
const MS_PER_CHARACTER = 0.1;
/** Messages, with what is read before they are sent, answers to the agent and stopping it. */
const QUICK_PATH = /\/sessions\/|\/abort$|\/permission\/answer$/;

/** A fork uploads a whole history, which may take longer. So may what a machine runs, under paths of its own. */
const LIMITED_PATH = /^\/v\d+\/(?:agent-)?sessions(?![^/?])(?!.*\/forks$)/;

/**
 * Gives up a request about a session if its response does not begin in time. A proxy may hold a connection
 * for ever, and whatever waits for the request would wait along. The body may take as long as it needs.
 */
export async function sendWithLimit(
  send: FetchFunction,
  path: string,
  init?: RequestInit,
): Promise<Response> {
  if (!LIMITED_PATH.test(path)) return send(path, init);
  // Stays linked afterwards, because the caller's signal also ends the reading of the body.
  const { signal, abort } = linkAbort([init?.signal]);
  const timer = setTimeout(
    () => abort(requestError("Cannot reach the Zanvo server: it did not respond in time.", 504)),
    limitOf(path, init?.body),
  );
  try {
    return await raceWithSignal(send(path, { ...init, signal }), signal);
  } finally {
    clearTimeout(timer);
  }
}

function limitOf(path: string, body: unknown): number {
  if (!QUICK_PATH.test(path)) return START_LIMIT_MS;
  const length = typeof body === "string" ? body.length : 0;
  return Math.min(QUICK_LIMIT_MS + length * MS_PER_CHARACTER, START_LIMIT_MS);
}
