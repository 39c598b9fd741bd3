/** A stand-in for OpenRouter's PKCE sign-in. It gives a key only for the verifier of the challenge. */
import { createHash, randomBytes } from "node:crypto";
import * as v from "valibot";
import type { Service } from "../serve";

export interface OpenRouterStandIn extends Service {
  /** Every key given out so far. */
  readonly issuedKeys: readonly string[];
}

/**
 * Any method but S256 fails here as an invalid request, before the code is looked up, so a bad
 * method does not use up a code.
 */
const exchangeRequest = v.object({
  code: v.string(),
  code_verifier: v.string(),
  code_challenge_method: v.literal("S256"),
});

/**
 * The sign-in takes two requests that share this closure: the consent page stores a challenge
 * under a new code, and the exchange takes it out again.
 */
export function createOpenRouterStandIn(): OpenRouterStandIn {
  const challengesByCode = new Map<string, string>();
  const issuedKeys: string[] = [];

  function consentPage(query: URLSearchParams): Response {
    const callback = query.get("callback_url") ?? "";
    const challenge = query.get("code_challenge");
    if (
      !/^https?:/.test(callback) ||
      !URL.canParse(callback) ||
      !challenge ||
      query.get("code_challenge_method") !== "S256"
    ) {
      return new Response("The sign-in request is incomplete.", { status: 400 });
    }
    const code = randomBytes(16).toString("hex");
    challengesByCode.set(code, challenge);
    // A serialised URL can still hold a quote in its host name.
    const link = (label: string, search: string) =>
      `<a href="${new URL(search, callback).href.replaceAll('"', "%22")}">${label}</a>`;
    // A reference that starts with "?" keeps the callback's path and replaces its query: a
    // callback ending in /done?x=1 leads to /done?error=access_denied when denied.
    const choices = `${link("Authorize", `?code=${code}`)} ${link("Deny", "?error=access_denied")}`;
    return new Response(
      `<!doctype html><title>Sign in</title><h1>Create an API key?</h1>${choices}`,
      {
        headers: { "content-type": "text/html; charset=utf-8" },
      },
    );
  }

  function exchange(body: unknown): Response {
    if (!v.is(exchangeRequest, body))
      return Response.json({ error: "invalid_request" }, { status: 400 });
    const challenge = challengesByCode.get(body.code);
    // Removed before the verifier is checked, so a code is good for one attempt, even a failed
    // one.
    challengesByCode.delete(body.code);
    // An unknown or used code gives undefined, which equals no digest, so it ends in the same 403
    // as a wrong verifier.
    if (challenge !== createHash("sha256").update(body.code_verifier).digest("base64url")) {
      return Response.json({ error: "invalid_grant" }, { status: 403 });
    }
    const key = `local-key-${randomBytes(16).toString("hex")}`;
    issuedKeys.push(key);
    return Response.json({ key });
  }

  // issuedKeys is the live array, so its holder also sees keys that are issued later.
  return {
    issuedKeys,
    async fetch(request) {
      const { pathname, searchParams } = new URL(request.url);
      const route = `${request.method} ${pathname}`;
      if (route === "GET /auth") return consentPage(searchParams);
      // A body that is not JSON becomes null, which the schema rejects with a 400.
      return route === "POST /api/v1/auth/keys"
        ? exchange(await request.json().catch(() => null))
        : null;
    },
  };
}
