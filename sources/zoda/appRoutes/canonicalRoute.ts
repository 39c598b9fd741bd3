/** The typed record of an in-app location. Ids are decoded, never blank, and not trimmed. */

import { isOneOf } from "@zanvo/zoda/lib/records";
import type { ComparisonsRoute } from "./comparisonRoutes";
import type { MapApiFlowTarget, MappedScreenTarget } from "./developTargets";
import type { ShiftTicketIdentity } from "./paths/shiftPaths";
import type {
  DevelopProjectSubtab,
  DevelopSection,
  DevelopTaskTab,
  FlowInstanceSection,
  FlowRunSection,
  HomeTab,
  LinesRunSource,
  LinesSection,
  MachineSection,
  MarketplaceImportKind,
  MarketplacePackageTab,
  MarketplaceSection,
  NotificationFocus,
  ProjectSection,
  ProjectSettingsSection,
  SessionSection,
  ShiftEntityType,
  ShiftKnowledgeTab,
  ShiftSection,
  ShiftSourcesTab,
  WorkspaceIntent,
  WorkspaceResource,
  WorkspaceSection,
} from "./routeVocabulary";
import type { StudioRoute } from "./studioRoutes";

/**
 * A location in the Lines area. The parser sets `pipelineFilter` only on a project's run list,
 * that is section "runs" with a `projectId` and no `runId`.
 */
export interface LinesRoute {
  readonly type: "lines";
  readonly section: LinesSection;
  readonly projectId?: string;
  readonly runId?: string;
  readonly runSource?: LinesRunSource;
  readonly pipelineFilter?: string;
}

/**
 * Serves both plain project pages and Develop links; `app` is what tells them apart, and the
 * parser consults it before it accepts a map, QA or docs query.
 */
export interface ProjectRoute {
  readonly type: "project";
  readonly projectId: string;
  readonly section: ProjectSection;
  readonly app?: "develop";
  readonly subtab?: DevelopProjectSubtab;
  readonly taskId?: string;
  readonly taskTab?: DevelopTaskTab;
  /**
   * The parser fills at most one of the two map targets, trying the API flow first.
   */
  readonly mapApiFlowTarget?: MapApiFlowTarget;
  readonly mappedScreenTarget?: MappedScreenTarget;
  /**
   * The parser sets the journey and its workspace together or not at all; the revision may be
   * missing even when both are present.
   */
  readonly journeyId?: string;
  readonly journeyWorkspaceId?: string;
  readonly journeyRevisionId?: string;
}

/**
 * One flat record for all Shift pages, so which optional fields are filled depends on `section`.
 * For example, "/shift/meeting/m" fills `id`, "/shift/entity/ticket" fills `entityId`, and
 * "/shift/services" fills `service` and `view`.
 */
export interface ShiftRoute extends Partial<ShiftTicketIdentity> {
  readonly type: "shift";
  readonly section:
    | ShiftSection
    | "knowledge"
    | "sources"
    | "entity"
    | "item"
    | "meeting"
    | "transcript";
  readonly knowledgeTab?: ShiftKnowledgeTab;
  readonly sourcesTab?: ShiftSourcesTab;
  readonly entityType?: ShiftEntityType;
  readonly entityId?: string;
  readonly id?: string;
  readonly service?: string;
  readonly view?: string;
}

/**
 * One flat record for all Flow pages; the ids narrow the section. "/flow/instances/d/overview"
 * gives `definitionId` "d" and `instanceId` "overview", so a word that is also a section name can
 * still be an id.
 */
export interface FlowRoute {
  readonly type: "flow";
  readonly section:
    | "overview"
    | "blueprints"
    | "instances"
    | "designer"
    | "templates"
    | "recordings"
    | "versions"
    | "runs";
  readonly projectId?: string;
  readonly definitionId?: string;
  readonly instanceId?: string;
  readonly instanceSection?: FlowInstanceSection;
  readonly runId?: string;
  readonly runSection?: FlowRunSection;
}

/**
 * Routes that are fully described by their type. A page that needs an id or a section belongs in
 * its own member of `CanonicalRoute` instead.
 */
type PlainRouteType =
  | "home"
  | "intelligence"
  | "projects"
  | "analytics"
  | "machines"
  | "devices"
  | "providers"
  | "templates"
  | "sessions-imported"
  | "sessions-archived"
  | "new-chat";

/**
 * Discriminated by `type`: checking it narrows a route to the fields of that page. `Readonly`
 * distributes over the inline union, so those members are as immutable as the named interfaces. A
 * new type also needs a path form before the parser can produce it.
 */
export type CanonicalRoute =
  | { readonly type: PlainRouteType }
  | LinesRoute
  | ProjectRoute
  | ShiftRoute
  | FlowRoute
  | StudioRoute
  | ComparisonsRoute
  | Readonly<
      | { type: "develop"; section?: DevelopSection; allProjects?: true }
      | { type: "project-settings"; projectId: string; section?: ProjectSettingsSection }
      | { type: "machine"; machineId: string; section: MachineSection }
      | { type: "device"; deviceId: string }
      | { type: "provider-account"; accountId: string }
      | {
          /**
           * `importKind` accompanies the section "import", while `packageId` and `packageTab`
           * accompany "discover" on a package page.
           */
          type: "marketplace";
          section: MarketplaceSection;
          importKind?: MarketplaceImportKind;
          packageId?: string;
          packageTab?: MarketplacePackageTab;
        }
      | { type: "new-agent"; agentPresetId: string }
      | { type: "workspace"; workspaceId: string; section: WorkspaceSection }
      | { type: "workspace-new-session"; workspaceId: string; workItemId?: string }
      | {
          type: "workspace-resource";
          workspaceId: string;
          resource: WorkspaceResource;
          slug: string;
          intent: WorkspaceIntent;
        }
      | {
          type: "session-notification";
          sessionId: string;
          focus: NotificationFocus;
          /**
           * Null, not absent, when the link names no request; the same goes for the workflow run,
           * so both keys can be read without a presence check.
           */
          requestId: string | null;
          workflowRunId: string | null;
        }
      | { type: "session-message"; sessionId: string; messageId: string; toolCallId?: string }
      | { type: "session"; sessionId: string; section: SessionSection | null; targetPath?: string }
      | { type: "settings"; section: string }
    >;

/**
 * Unlike in the session route itself, `section` cannot be null here: a session opened without a
 * section has no surface.
 */
export interface SessionRouteSurface {
  readonly section: SessionSection;
  readonly targetPath: string | null;
}

/**
 * Holds list pages and their detail pages alike, such as "machines" and "machine". "home" is not
 * among them.
 */
const GLOBAL_PAGE_TYPES = [
  "projects",
  "machines",
  "machine",
  "devices",
  "device",
  "provider-account",
  "providers",
  "analytics",
  "comparisons",
  "project-settings",
] as const;

/**
 * Partial because most routes have no home tab. Comparisons share the analytics tab, while detail
 * pages such as "machine" have no entry and so select none.
 */
const HOME_TABS_BY_TYPE: Partial<Record<CanonicalRoute["type"], HomeTab>> = {
  home: "overview",
  machines: "machines",
  devices: "devices",
  projects: "projects",
  analytics: "analytics",
  comparisons: "analytics",
};

/**
 * A missing route yields an undefined type, which matches no entry of the list.
 */
export function isGlobalPageRoute(route?: CanonicalRoute | null): boolean {
  return isOneOf(GLOBAL_PAGE_TYPES, route?.type);
}

/**
 * Both a missing route and a type without an entry end as null, so callers have one value to test
 * for.
 */
export function homeTabForCanonicalRoute(route?: CanonicalRoute | null): HomeTab | null {
  return (route && HOME_TABS_BY_TYPE[route.type]) ?? null;
}

/** The section of this session that the route opens, if any. */
export function activeSessionRouteSurface(
  route: CanonicalRoute | null | undefined,
  sessionId: string | null | undefined,
): SessionRouteSurface | null {
  // The type check comes first because only it narrows the route; message and notification routes
  // also have a `sessionId` but open no surface. A missing `sessionId` argument cannot equal the
  // route's string, so it gives null as well.
  if (route?.type !== "session" || route.sessionId !== sessionId || !route.section) return null;
  return { section: route.section, targetPath: route.targetPath ?? null };
}
