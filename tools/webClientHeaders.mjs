/**
 * The local platform serves the browser client with these headers, so that it is tested under them.
 * README.md asks real servers for the same.
 */
export const WEB_CLIENT_HEADERS = {
  "content-security-policy":
    "frame-ancestors 'none'; script-src 'self' 'wasm-unsafe-eval'; object-src 'none'; base-uri 'none'",
};
