import { parseJson } from "@zanvo/zoda/lib/records";

export interface PairingRequest extends Pick<RequestInit, "redirect" | "signal"> {
  readonly method: "GET" | "POST";
  readonly headers?: Readonly<Record<string, string>>;
  readonly json?: object;
}

/** A request to a server that holds no session of ours yet: no cookie goes out, nothing is cached. */
export function pairingFetch(
  url: string,
  { json, headers, ...request }: PairingRequest,
): Promise<Response> {
  return fetch(url, {
    ...request,
    headers: {
      Accept: "application/json",
      ...(json && { "Content-Type": "application/json" }),
      ...headers,
    },
    body: json && JSON.stringify(json),
    cache: "no-store",
    credentials: "omit",
  });
}

/** Undefined when the answer is no JSON. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return parseJson(await response.text());
}
