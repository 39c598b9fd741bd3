/** Responds to requests from a fixed list, and records them. */
import { setTestHost } from "./testHost";

export interface RecordedRequest {
  readonly method: string;
  readonly path: string;
  readonly headers: Headers;
  /** The parsed JSON body, if there was one. */
  readonly body: unknown;
}

/** Each entry is a `Response`, a value to send as JSON, or a function that returns one of the two. */
export function scriptedFetch(...script: readonly unknown[]) {
  const requests: RecordedRequest[] = [];
  async function fetch(
    path: string,
    { method = "GET", headers, body }: RequestInit = {},
  ): Promise<Response> {
    const position = requests.length;
    requests.push({
      method,
      path,
      headers: new Headers(headers),
      body: typeof body === "string" ? JSON.parse(body) : undefined,
    });
    if (position >= script.length)
      throw new Error(`No response is scripted for ${method} ${path}.`);
    const entry = script[position];
    const response = typeof entry === "function" ? await entry() : entry;
    return response instanceof Response ? response : Response.json(response);
  }
  return { fetch, requests };
}

/** Makes a test host that responds from the script the default host. */
export function scriptResponses(...script: readonly unknown[]) {
  const { fetch, requests } = scriptedFetch(...script);
  return { host: setTestHost({ answer: fetch }), requests };
}
