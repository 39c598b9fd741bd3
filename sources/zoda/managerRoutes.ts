/** The pages of the manager, and the mapping between their destinations and their paths. */

import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export interface ManagerDestination {
  /** "link" leads out of the manager; its view is an app path. */
  readonly section: "system" | "access" | "link";
  /**
   * A category's view, such as "machines", or one that carries a value after a colon, such as
   * "setup:m1".
   */
  readonly view: string;
}

/**
 * The id, view and slug of a page may differ: the page "git" has the slug "git-providers", and
 * "providers" has the view "accounts". A destination finds its category by view, a path by slug.
 */
export interface ManagerCategory extends ManagerDestination {
  readonly id: string;
  readonly group: string;
  readonly label: string;
  readonly icon: string;
  readonly desc: string;
  /** The path segment under "/manager". */
  readonly slug: string;
}

export interface ManagerGroup {
  readonly title: string;
  readonly tabs: readonly ManagerCategory[];
}

export const MANAGER_PATH_PREFIX = "/manager";
export const MANAGER_HOME: ManagerDestination = { section: "system", view: "overview" };

/**
 * Uses one word as id, view and slug, so renaming an id also changes the page's path and the
 * destinations that reach it.
 */
function systemCategory(id: string, label: string, icon: string, desc: string): ManagerCategory {
  return { id, group: "System", label, icon, section: "system", view: id, slug: id, desc };
}

/**
 * Kept as a constant because it is both a tab and the fallback when no page matches.
 */
const OVERVIEW = systemCategory(
  "overview",
  "Overview",
  "home",
  "What needs you, and whether Zanvo is running well on this host.",
);

/** In the order of the manager's tabs. */
export const MANAGER_CATEGORIES: readonly ManagerCategory[] = [
  {
    id: "providers",
    group: "Accounts",
    label: "Providers & models",
    icon: "key",
    section: "access",
    view: "accounts",
    slug: "providers",
    desc: "Set provider priority and choose each account’s default model.",
  },
  {
    id: "git",
    group: "Accounts",
    label: "Git providers",
    icon: "zoda-branch",
    section: "access",
    view: "git",
    slug: "git-providers",
    desc: "Accounts from your installed Git providers.",
  },
  {
    id: "connections",
    group: "Accounts",
    label: "Connected services",
    icon: "connect",
    section: "access",
    view: "connections",
    slug: "connected-services",
    desc: "Accounts used by blueprints, packages and Shift sources.",
  },
  {
    id: "granted",
    group: "Access",
    label: "Permissions",
    icon: "user-shield",
    section: "access",
    view: "granted",
    slug: "permissions",
    desc: "What packages, blueprints, apps and devices may do.",
  },
  {
    id: "waiting",
    group: "Access",
    label: "Waiting requests",
    icon: "hourglass-half",
    section: "access",
    view: "waiting",
    slug: "waiting-requests",
    desc: "Requests that need your decision.",
  },
  {
    id: "history",
    group: "Access",
    label: "Permission history",
    icon: "history",
    section: "access",
    view: "history",
    slug: "permission-history",
    desc: "Decisions already made and what they allowed.",
  },
  OVERVIEW,
  systemCategory(
    "desktop",
    "Desktop",
    "desktop",
    "What Zanvo shows on your screen outside the app.",
  ),
  systemCategory("machines", "Machines", "microchip", "The hosts that run agent work."),
  systemCategory(
    "devices",
    "Devices",
    "mobile-alt",
    "Browsers, phones and desktops signed in to Zanvo.",
  ),
  systemCategory(
    "services",
    "Services",
    "connection-server",
    "Zanvo, extension and external services.",
  ),
  systemCategory(
    "backups",
    "Backups",
    "database",
    "Back up this Zanvo cell and test its recovery.",
  ),
  systemCategory("diagnostics", "Diagnostics", "heartbeat", "Connection and service checks."),
  systemCategory(
    "screen-matches",
    "Screen matches",
    "screen-matches",
    "What Zanvo marks on your screen, and what you can do with it. Screen text is read on this computer only.",
  ),
  {
    id: "marketplace",
    group: "Packages",
    label: "Marketplace",
    icon: "store",
    section: "link",
    view: "/marketplace/discover",
    slug: "marketplace",
    desc: "Find, install and import packages.",
  },
];

/**
 * A Set keeps the order of first insertion, so the groups come out as Accounts, Access, System,
 * Packages, and the tabs keep their order within each.
 */
export const MANAGER_GROUPS: readonly ManagerGroup[] = [
  ...new Set(MANAGER_CATEGORIES.map(({ group }) => group)),
].map((title) => ({
  title,
  tabs: MANAGER_CATEGORIES.filter(({ group }) => group === title),
}));

/**
 * The marketplace is a tab but not a page, so "/manager/marketplace" opens the overview.
 */
const PAGES = MANAGER_CATEGORIES.filter(({ section }) => section !== "link");
/**
 * Carries no value for a query, so it has its own branch in both directions instead of a row in
 * the table below.
 */
const ADD_MACHINE_VIEW = "machines:add";

/** Views that carry a value after a prefix, and the query parameter that holds it in a path. */
const PARAMETERIZED_VIEWS = [
  { categoryId: "machines", prefix: "machines:show:", parameter: "show" },
  { categoryId: "machines", prefix: "setup:", parameter: "setup" },
  { categoryId: "services", prefix: "services:", parameter: "service" },
  { categoryId: "granted", prefix: "granted:", parameter: "section" },
  { categoryId: "connections", prefix: "connections:", parameter: "connection" },
] as const;

/**
 * Finds the page by section and by the known prefix of the view; an unknown view gets the first
 * page of its section. With the section "access", "granted:apps" gives Permissions and
 * "services:x" gives Providers & models, as services belong to "system". The section "link" has no
 * candidates and ends at the overview.
 */
export function managerCategoryOf({ section, view }: ManagerDestination): ManagerCategory {
  const stem = /^(machines|setup|services|granted|connections):/.exec(view)?.[1] ?? view;
  const categoryView = stem === "setup" ? "machines" : stem;
  const candidates = PAGES.filter((category) => category.section === section);
  return candidates.find((category) => category.view === categoryView) ?? candidates[0] ?? OVERVIEW;
}

export function managerCategoryDestination({ section, view }: ManagerCategory): ManagerDestination {
  return { section, view };
}

/** The path must not include its query. */
export function isManagerPath(path: string): boolean {
  // The slash keeps a path such as "/managers" out.
  return path === MANAGER_PATH_PREFIX || path.startsWith(`${MANAGER_PATH_PREFIX}/`);
}

/** The manager page that replaces an app page of the same name. */
export function managerDestinationOfAppPath(path: string): ManagerDestination | null {
  // Anchored at both ends: "/home/devices/" gives "devices", while "/machines/m1" has a further
  // segment and gives null.
  const view = /^(?:\/home)?\/(machines|devices)\/?$/.exec(path)?.[1];
  return view ? { section: "system", view } : null;
}

export function managerPathOf(destination: ManagerDestination): string {
  const { view } = destination;
  const category = managerCategoryOf(destination);
  const path = `${MANAGER_PATH_PREFIX}/${category.slug}`;
  // Must come before the lookup, which has no row for this view and would lead to a path without
  // its query.
  if (view === ADD_MACHINE_VIEW) return `${path}?add=1`;
  // Both tests are needed, because a view may have landed on its section's first page:
  // "services:x" under "access" must not add a service parameter to the providers path. The value
  // is encoded, so "external:tracker" is written as "external%3Atracker".
  const match = PARAMETERIZED_VIEWS.find(
    ({ categoryId, prefix }) => categoryId === category.id && view.startsWith(prefix),
  );
  return match
    ? `${path}?${match.parameter}=${encodeURIComponent(view.slice(match.prefix.length))}`
    : path;
}

export function managerDestinationOfPath(path: string, search = ""): ManagerDestination {
  // Assumes the path starts with the prefix, which is cut off by length alone.
  // "/manager/machines/" becomes "machines", and "/manager" becomes empty text, which matches no
  // slug.
  const written = withoutTrailingSlashes(path.slice(MANAGER_PATH_PREFIX.length)).replace(
    /^\/+/,
    "",
  );
  const query = new URLSearchParams(search);
  // Links from outside the app use this alias of the machine setup.
  const isSetupAlias = written === "machine-setup";
  // Overwrites any setup value already in the query; without a machine it becomes empty, which the
  // check below counts as absent.
  if (isSetupAlias) query.set("setup", query.get("machine") ?? "");
  const { id, section, view } =
    PAGES.find(({ slug }) => slug === (isSetupAlias ? "machines" : written)) ?? OVERVIEW;

  // Setup is tested first, so "add=1&setup=m1" opens "setup:m1".
  if (id === "machines" && query.get("setup"))
    return { section, view: `setup:${query.get("setup")}` };
  if (id === "machines" && query.get("add") === "1") return { section, view: ADD_MACHINE_VIEW };
  // An empty parameter doesn't count, so the page then opens with its plain view.
  const match = PARAMETERIZED_VIEWS.find(
    ({ categoryId, parameter }) => categoryId === id && query.get(parameter),
  );
  // URLSearchParams has already decoded the value, which makes this the inverse of the encoding in
  // managerPathOf.
  return { section, view: match ? `${match.prefix}${query.get(match.parameter)}` : view };
}
