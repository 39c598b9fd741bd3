/** The path forms of the global pages, projects, workspaces and sessions, in the order in which they are tried. */

import { COMPARISONS_PATH, parseComparisonsRoute } from "../comparisonRoutes";
import { decodeRoutePathValue, decodeRouteSegments, withDecodedIds } from "../routeSegments";
import {
  ARCHIVED_SESSIONS_PATH,
  IMPORTED_SESSIONS_PATH,
  INTELLIGENCE_SUBTABS,
  MACHINE_SECTIONS,
  MARKETPLACE_IMPORT_KINDS,
  MARKETPLACE_PACKAGE_TABS,
  MARKETPLACE_SECTIONS,
  NEW_CHAT_PATH,
  NOTIFICATION_FOCUSES,
  PROJECT_SECTIONS,
  PROJECT_SETTINGS_SECTIONS,
  SESSION_SECTIONS,
  WORKSPACE_INTENTS,
  WORKSPACE_RESOURCES,
  WORKSPACE_SECTIONS,
} from "../routeVocabulary";
import { anyOf, fixed, form, member } from "./pathForms";

/**
 * "/home/machines", "/home/devices" and "/home/analytics" are aliases of the short paths, but
 * "/home/projects" is not a route. A machine path must name its section, so "/machines/m" alone
 * matches none of these forms. Comparison paths are captured whole and left to their own parser.
 */
export const GLOBAL_FORMS = [
  fixed("/|/home|/home/overview", { type: "home" }),
  ...(["intelligence", "projects", "providers", "templates"] as const).map((type) =>
    fixed(`/${type}`, { type }),
  ),
  ...(["machines", "devices", "analytics"] as const).map((type) =>
    fixed(`(?:/home)?/${type}`, { type }),
  ),
  form(`(${COMPARISONS_PATH}(?:/.*)?)`, parseComparisonsRoute),
  fixed(NEW_CHAT_PATH, { type: "new-chat" }),
  form("/new/agent/:", (agentPresetId) => withDecodedIds({ type: "new-agent" }, { agentPresetId })),
  form("/devices/:", (deviceId) => withDecodedIds({ type: "device" }, { deviceId })),
  form("/providers/:", (accountId) => withDecodedIds({ type: "provider-account" }, { accountId })),
  ...MACHINE_SECTIONS.map((section) =>
    form(`/machines/:/${section}`, (machineId) =>
      withDecodedIds({ type: "machine", section }, { machineId }),
    ),
  ),
  form("/settings/:", (section) => withDecodedIds({ type: "settings" }, { section })),
];

/**
 * A missing section means "discover" and a missing package tab means "overview". The package
 * pattern does not list "overview", so that tab has a single spelling: "/marketplace/packages/p"
 * is a route and "/marketplace/packages/p/overview" is not.
 */
export const MARKETPLACE_FORMS = [
  form(`/marketplace(?:/${anyOf(MARKETPLACE_SECTIONS)})?`, (section) => ({
    type: "marketplace",
    section: member(MARKETPLACE_SECTIONS, section) ?? "discover",
  })),
  ...MARKETPLACE_IMPORT_KINDS.map((importKind) =>
    fixed(`/marketplace/import/${importKind}`, {
      type: "marketplace",
      section: "import",
      importKind,
    }),
  ),
  form("/marketplace/packages/:(?:/(graph|permissions|versions))?", (packageId, tab) =>
    withDecodedIds(
      {
        type: "marketplace",
        section: "discover",
        packageTab: member(MARKETPLACE_PACKAGE_TABS, tab) ?? "overview",
      },
      { packageId },
    ),
  ),
];

/**
 * Project pages accept both "/project/" and "/projects/". A section is required, and only
 * "intelligence" takes a further segment.
 */
export const PROJECT_FORMS = [
  form("/project-settings/:(?:/:)?", (projectId, second) => {
    // An absent section stays undefined, while an unknown one falls back: "/project-settings/p"
    // has no section and "/project-settings/p/other" has "profile".
    const section = second ? (member(PROJECT_SETTINGS_SECTIONS, second) ?? "profile") : undefined;
    return withDecodedIds({ type: "project-settings", section }, { projectId });
  }),
  ...PROJECT_SECTIONS.map((section) =>
    form(`/projects?/:/${section}`, (projectId) =>
      withDecodedIds({ type: "project", section }, { projectId }),
    ),
  ),
  form("/projects?/:/intelligence/:", (projectId, segment) => {
    // The name is decoded before it is compared, so "%71a" is read as "qa". Unlike in the settings
    // form, an unknown name is refused instead of replaced by a default.
    const subtab = decodeRouteSegments(segment, (name) => member(INTELLIGENCE_SUBTABS, name));
    return subtab
      ? withDecodedIds({ type: "project", section: "intelligence", subtab }, { projectId })
      : null;
  }),
];

/**
 * The work item is optional, and `|| undefined` turns an empty capture into an absent id so that
 * it is not treated as a blank one. A resource path without an intent means "view".
 */
export const WORKSPACE_FORMS = [
  ...WORKSPACE_SECTIONS.map((section) =>
    form(`/workspaces/:/${section}`, (workspaceId) =>
      withDecodedIds({ type: "workspace", section }, { workspaceId }),
    ),
  ),
  form("/workspaces/:/new-session(?:/work-items/:)?", (workspaceId, workItemId) =>
    withDecodedIds(
      { type: "workspace-new-session" },
      { workspaceId, workItemId: workItemId || undefined },
    ),
  ),
  ...WORKSPACE_RESOURCES.map((resource) =>
    form(
      `/workspaces/:/${resource}/:(?:/${anyOf(WORKSPACE_INTENTS)})?`,
      (workspaceId, slug, intent) =>
        withDecodedIds(
          {
            type: "workspace-resource",
            resource,
            intent: member(WORKSPACE_INTENTS, intent) ?? "view",
          },
          { workspaceId, slug },
        ),
    ),
  ),
];

/**
 * Order matters: the imported and archived pages come before the last form, which would otherwise
 * take "imported" for a session id. That last form also refuses the id "new", so "/sessions/new"
 * does not open a session of that name.
 */
export const SESSION_FORMS = [
  fixed(IMPORTED_SESSIONS_PATH, { type: "sessions-imported" }),
  fixed(ARCHIVED_SESSIONS_PATH, { type: "sessions-archived" }),
  ...NOTIFICATION_FOCUSES.map((focus) =>
    form(
      `/sessions/:/notifications/${focus}(?:/requests/:)?(?:/workflow-runs/:)?`,
      (sessionId, request, run) => {
        // Request and workflow run are each optional, but when both are present the request must
        // come first.
        const route = withDecodedIds(
          { type: "session-notification", focus },
          { sessionId, requestId: request || undefined, workflowRunId: run || undefined },
        );
        // Absent ids become null because the route type requires both keys. A null `route`, from
        // an id that could not be decoded, is passed on unchanged.
        return (
          route && {
            ...route,
            requestId: route.requestId ?? null,
            workflowRunId: route.workflowRunId ?? null,
          }
        );
      },
    ),
  ),
  form("/sessions/:/messages/:(?:/tool-calls/:)?", (sessionId, messageId, toolCallId) =>
    withDecodedIds(
      { type: "session-message" },
      { sessionId, messageId, toolCallId: toolCallId || undefined },
    ),
  ),
  ...(["files", "browse"] as const).map((section) =>
    form(`/sessions/:/${section}/:`, (sessionId, value) => {
      // The whole target path travels in one segment, so its slashes are escaped: "a~2Fb" is read
      // as "a/b", while "~zz" cannot be decoded and gives null.
      const targetPath = decodeRoutePathValue(value);
      return targetPath === null
        ? null
        : withDecodedIds({ type: "session", section, targetPath }, { sessionId });
    }),
  ),
  form(`/sessions/:(?:/${anyOf(SESSION_SECTIONS)})?`, (sessionId, section) =>
    sessionId === "new"
      ? null
      : withDecodedIds(
          { type: "session", section: member(SESSION_SECTIONS, section) ?? null },
          { sessionId },
        ),
  ),
];
