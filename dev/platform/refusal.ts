/** How the platform's routes read a request and refuse it. */
import * as v from "valibot";

export type Routes = Record<string, (request: Request) => Promise<object> | object>;

/**
 * serveRoutes turns this into a JSON response with its status and code; other errors pass through
 * it.
 */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message = code,
  ) {
    super(message);
  }
}

export async function readBody<Schema extends v.GenericSchema>(
  request: Request,
  schema: Schema,
): Promise<v.InferOutput<Schema>> {
  // Unreadable JSON counts as null: a schema that allows null accepts an empty body, others give
  // the 400.
  const body = v.safeParse(schema, await request.json().catch(() => null));
  if (!body.success) throw new Refusal(400, "invalid_request", "The request is incomplete.");
  return body.output;
}
