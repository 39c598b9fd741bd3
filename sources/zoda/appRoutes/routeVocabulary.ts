/** The fixed paths, sections and tabs that the builders and the parser share. */

export const ZODA_LAUNCHER_PATH = "/";
export const PROJECTS_PREFIX = "/projects";
export const PROJECT_SETTINGS_PREFIX = "/project-settings";
export const INTELLIGENCE_PATH = "/intelligence";
export const DEVELOP_PATH = "/develop";
/**
 * Lies below DEVELOP_PATH, so a test for the "/develop" prefix matches this path as well; only an
 * exact or earlier test tells the two apart.
 */
export const DEVELOP_ALL_PROJECTS_PATH = "/develop/projects";
export const LINES_PATH = "/lines";
export const FLOW_PREFIX = "/flow";
/**
 * Takes the word "overview" in the first position after FLOW_PREFIX, so anything else placed there
 * must not be spelled the same.
 */
export const FLOW_OVERVIEW_PATH = "/flow/overview";
export const SHIFT_PREFIX = "/shift";
export const ANALYTICS_PATH = "/analytics";
export const MACHINES_PREFIX = "/machines";
export const DEVICES_PATH = "/devices";
export const PROVIDERS_PREFIX = "/providers";
export const TEMPLATES_CATALOG_PATH = "/templates";
export const MARKETPLACE_PATH = "/marketplace";
export const WORKSPACES_PREFIX = "/workspaces";
export const SESSIONS_PREFIX = "/sessions";
/**
 * Has the same two-segment shape as the path of one session, such as "/sessions/s1". The fixed
 * word must therefore be recognised before the second segment is taken for an id; the same holds
 * for "archived" below.
 */
export const IMPORTED_SESSIONS_PATH = "/sessions/imported";
export const ARCHIVED_SESSIONS_PATH = "/sessions/archived";
export const SETTINGS_PREFIX = "/settings";
export const NEW_PREFIX = "/new";
export const NEW_CHAT_PATH = "/new/chat";

// Fixture screens. They are not canonical routes, so no link from outside opens them.
export const DEMO_PATH = "/demo";
export const UI_FIXTURE_PATH = "/demo/ui-fixture";
export const MESSAGE_TYPES_FIXTURE_PATH = "/demo/message-types";
export const SESSION_SHOWCASE_FIXTURE_PATH = "/demo/session-showcase";

/**
 * `as const` keeps each entry as a literal type, and the union types further down are derived from
 * these lists. Without it they would widen to `string` and a misspelled section would compile.
 * Adding an entry here extends the runtime list and the type together.
 */
export const MARKETPLACE_SECTIONS = [
  "discover",
  "installed",
  "updates",
  "import",
  "sources",
] as const;
export const MARKETPLACE_IMPORT_KINDS = [
  "mcp",
  "openapi",
  "raycast",
  "piece",
  "apm",
  "yaml",
] as const;
export const MARKETPLACE_PACKAGE_TABS = ["overview", "graph", "permissions", "versions"] as const;
export const LINES_SECTIONS = ["runs", "pipelines", "workers"] as const;
export const DEVELOP_TASK_TABS = [
  "steps",
  "progress",
  "changes",
  "checks",
  "sessions",
  "activity",
  "settings",
] as const;
export const PROJECT_SETTINGS_SECTIONS = [
  "profile",
  "brief",
  "variables",
  "tools",
  "agents",
  "budget",
] as const;
export const SHIFT_ENTITY_TYPES = ["ticket", "person", "project"] as const;
/**
 * Views are grouped by service because a view has meaning only within its own service: "all"
 * belongs to outlook and "tempo" to jira, so "tempo" under calendar is no valid pair. Check the
 * service first, then look up its list.
 */
export const SHIFT_SERVICE_VIEWS = {
  outlook: ["important", "all"],
  calendar: ["upcoming", "brief"],
  jira: ["tasks", "tempo"],
} as const;

/**
 * Shared base of three exported lists: it is spread into INTELLIGENCE_SUBTABS and
 * DEVELOP_SECTIONS, and reaches DEVELOP_PROJECT_SUBTABS through the former. A view added or
 * removed here changes all three, and the types derived from them.
 */
const WORK_VIEWS = [
  "work",
  "cost",
  "activity",
  "knowledge",
  "docs",
  "releases",
  "sessions",
  "map",
  "qa",
] as const;
export const INTELLIGENCE_SUBTABS = [
  ...WORK_VIEWS,
  "checks",
  "lanes",
  "setup",
  "run-settings",
] as const;
export const DEVELOP_SECTIONS = ["planning", ...WORK_VIEWS] as const;
/**
 * Builds on INTELLIGENCE_SUBTABS, so it holds "planning", the nine work views and the four extra
 * subtabs, 14 entries in all. DEVELOP_SECTIONS has only the first ten of them.
 */
export const DEVELOP_PROJECT_SUBTABS = ["planning", ...INTELLIGENCE_SUBTABS] as const;
export const PROJECT_SECTIONS = ["overview", "intelligence", "workspaces"] as const;
/**
 * "tickets" and "facts" are also knowledge tabs, and "calendar" is also a service key, so the word
 * alone does not tell which level of a path it belongs to.
 */
export const SHIFT_SECTIONS = [
  "today",
  "tasks",
  "calendar",
  "actions",
  "tickets",
  "integrations",
  "workflows",
  "jobs",
  "facts",
  "services",
] as const;
export const SHIFT_KNOWLEDGE_TABS = ["search", "people", "facts", "decisions", "tickets"] as const;
export const SHIFT_SOURCES_TABS = ["connections", "syncs", "intelligence"] as const;
export const MACHINE_SECTIONS = ["overview", "projects"] as const;
export const WORKSPACE_SECTIONS = [
  "overview",
  "history",
  "resources",
  "memory",
  "settings",
] as const;
export const WORKSPACE_RESOURCES = ["agent", "team"] as const;
export const WORKSPACE_INTENTS = ["view", "edit"] as const;
export const SESSION_SECTIONS = [
  "files",
  "browse",
  "editor",
  "plan",
  "checkpoints",
  "settings",
  "agents",
] as const;
export const NOTIFICATION_FOCUSES = ["latest", "approval"] as const;
export const FLOW_RUN_SECTIONS = ["execution", "logs"] as const;
export const FLOW_INSTANCE_SECTIONS = ["overview", "runs", "settings"] as const;

export type MarketplaceSection = (typeof MARKETPLACE_SECTIONS)[number];
export type MarketplaceImportKind = (typeof MARKETPLACE_IMPORT_KINDS)[number];
export type MarketplacePackageTab = (typeof MARKETPLACE_PACKAGE_TABS)[number];
export type LinesSection = (typeof LINES_SECTIONS)[number];
/**
 * Written out by hand with no runtime list behind it, so text from a link needs its own check
 * before it may be given this type.
 */
export type LinesRunSource = "line" | "external";
export type DevelopTaskTab = (typeof DEVELOP_TASK_TABS)[number];
export type ProjectSettingsSection = (typeof PROJECT_SETTINGS_SECTIONS)[number];
export type ShiftEntityType = (typeof SHIFT_ENTITY_TYPES)[number];
export type DevelopSection = (typeof DEVELOP_SECTIONS)[number];
/**
 * Every DevelopSection is also a DevelopProjectSubtab, but "checks", "lanes", "setup" and
 * "run-settings" are not sections, so a conversion the other way needs a check.
 */
export type DevelopProjectSubtab = (typeof DEVELOP_PROJECT_SUBTABS)[number];
export type ProjectSection = (typeof PROJECT_SECTIONS)[number];
export type ShiftSection = (typeof SHIFT_SECTIONS)[number];
export type ShiftKnowledgeTab = (typeof SHIFT_KNOWLEDGE_TABS)[number];
export type ShiftSourcesTab = (typeof SHIFT_SOURCES_TABS)[number];
export type MachineSection = (typeof MACHINE_SECTIONS)[number];
export type WorkspaceSection = (typeof WORKSPACE_SECTIONS)[number];
export type WorkspaceResource = (typeof WORKSPACE_RESOURCES)[number];
export type WorkspaceIntent = (typeof WORKSPACE_INTENTS)[number];
export type SessionSection = (typeof SESSION_SECTIONS)[number];
export type NotificationFocus = (typeof NOTIFICATION_FOCUSES)[number];
export type FlowRunSection = (typeof FLOW_RUN_SECTIONS)[number];
export type FlowInstanceSection = (typeof FLOW_INSTANCE_SECTIONS)[number];
export type HomeTab = "overview" | "machines" | "devices" | "projects" | "analytics";
