/** Reading the code server's responses about sessions and models. */
import { asRecord, nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";

/** An empty record unless the body is a JSON object. */
export async function readBodyRecord(response: Response): Promise<UnknownRecord> {
  return asRecord(await response.json().catch(() => null));
}

/** The server's error code, else the status. */
export function failureCode(status: number, body: UnknownRecord): string {
  return nullableString(body.error) || `HTTP ${status}`;
}
