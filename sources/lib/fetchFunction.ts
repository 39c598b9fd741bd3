/**
 * Sends a request and resolves with the response whatever its status. The platform's `fetch` is one;
 * others resolve a path against a server and add its credentials.
 */
export type FetchFunction = (address: string, init?: RequestInit) => Promise<Response>;
