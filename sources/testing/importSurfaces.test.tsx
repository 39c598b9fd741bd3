/** The client's own code imports modules directly, so only this test loads the surfaces offered to others. */
import { expect, test, vi } from "vitest";

test.each([
  ["host", () => import("@zanvo/zoda/host")],
  ["codeHost/standalone", () => import("@zanvo/zoda/codeHost/standalone")],
  ["notifications", () => import("@zanvo/zoda/notifications")],
  ["workflow/workflowContract", () => import("@zanvo/zoda/workflow/workflowContract")],
  ["authV3/account/authClient", () => import("@zanvo/zoda/authV3/account/authClient")],
])(
  "%s loads as the first module, without an open account",
  { timeout: 120_000 },
  async (_name, load) => {
    vi.resetModules();
    const exports = Object.entries(await load());
    expect(exports).not.toEqual([]);
    expect(exports.filter(([, value]) => value === undefined)).toEqual([]);
  },
);
