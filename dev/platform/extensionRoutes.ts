/** The two lists that the client's extension state is loaded from. This platform offers none. */
import type { AccountRoutes } from "./sessions/routes";

export const extensionRoutes: AccountRoutes<object> = {
  "GET /v1/extensions/catalog": () => ({ extensions: [] }),
  "GET /v1/extensions/installed": () => ({ extensions: [] }),
};
