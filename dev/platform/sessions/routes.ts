/** A small router for the routes that act on one account's data. */
import type * as v from "valibot";
import { Refusal, readBody } from "../refusal";
import type { Service } from "../serve";

export interface Call<Account> {
  readonly account: Account;
  readonly query: URLSearchParams;
  /** The decoded path segment that the route names with a colon. */
  param(name: string): string;
  body<Schema extends v.GenericSchema>(schema: Schema): Promise<v.InferOutput<Schema>>;
}

/** Keyed like "GET /v1/sessions/:id". A handler returns a response, or the body of a JSON one. */
export type AccountRoutes<Account> = Readonly<
  Record<string, (call: Call<Account>) => Promise<object> | object>
>;

/** Authenticates only requests of its own routes, because a request's proof can be checked only once. */
export function serveRoutes<Account>(
  routes: AccountRoutes<Account>,
  authenticate: (request: Request) => Account | null,
): Service {
  const table = Object.entries(routes).map(([route, handle]) => ({
    pattern: new RegExp(`^${route.replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`),
    handle,
  }));
  return {
    async fetch(request) {
      const url = new URL(request.url);
      const line = `${request.method} ${url.pathname}`;
      const route = table.find(({ pattern }) => pattern.test(line));
      if (!route) return null;
      try {
        const account = authenticate(request);
        if (!account) throw new Refusal(401, "unauthorized");
        const params = route.pattern.exec(line)?.groups ?? {};
        const result = await route.handle({
          account,
          query: url.searchParams,
          param: (name) => decodeURIComponent(params[name] ?? ""),
          body: (schema) => readBody(request, schema),
        });
        return result instanceof Response ? result : Response.json(result);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        const { status, code, message } = error;
        return Response.json({ error: code, zoda: code, message }, { status });
      }
    },
  };
}

export function newId(prefix: string): string {
  return `${prefix}_${crypto.randomUUID().replaceAll("-", "")}`;
}
