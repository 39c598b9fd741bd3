/*
 * Holds the fixed ids and address of the demo, and decides whether a link opens it.
 */
import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";

export { ZANVO_ZODA_SCHEME };

export const EXPLORE_DEMO_DEEP_LINK = `${ZANVO_ZODA_SCHEME}:///review-demo`;

export const EXPLORE_DEMO_ENABLED = true;
export const EXPLORE_DEMO_ACCOUNT_ID = "explore-demo-account";
export const EXPLORE_DEMO_SESSION_ID = "explore-demo-session";
export const EXPLORE_DEMO_WORKSPACE_ID = "explore-demo-workspace";
export const EXPLORE_DEMO_MACHINE_ID = "explore-demo-machine";
export const EXPLORE_DEMO_SERVER_URL = "demo://explore-offline";
export const EXPLORE_DEMO_SCENARIO_VERSION = "2026-09-03-v1";

export function isExploreDemoDeepLink(url: unknown): boolean {
  if (!EXPLORE_DEMO_ENABLED || typeof url !== "string") return false;
  const link = url.trim();
  return link === EXPLORE_DEMO_DEEP_LINK || link === EXPLORE_DEMO_DEEP_LINK.replace(":///", "://");
}
