/** The path forms of Lines, Develop, Shift and Flow, in the order in which they are tried. */

import { decodeTicketIdentity, isShiftServiceView } from "../paths/shiftPaths";
import { isExactIdentity, withDecodedIds } from "../routeSegments";
import {
  DEVELOP_PROJECT_SUBTABS,
  DEVELOP_SECTIONS,
  DEVELOP_TASK_TABS,
  FLOW_INSTANCE_SECTIONS,
  FLOW_PREFIX,
  FLOW_RUN_SECTIONS,
  LINES_SECTIONS,
  SHIFT_ENTITY_TYPES,
  SHIFT_KNOWLEDGE_TABS,
  SHIFT_SECTIONS,
  SHIFT_SOURCES_TABS,
} from "../routeVocabulary";
import { anyOf, fixed, form, member, readFirstMatch } from "./pathForms";

/**
 * The order matters because the first match decides. The closing `/lines/.+` form matches anything
 * below `/lines` and opens the runs, so a new form has to stand above it. A run whose id is the
 * word "external" still works: in `/lines/projects/p/runs/external` the optional group gives way,
 * and "external" becomes the run id with the source "line".
 */
export const LINES_FORMS = [
  form(`/lines(?:/${anyOf(LINES_SECTIONS)})?`, (section) => ({
    type: "lines",
    section: member(LINES_SECTIONS, section) ?? "runs",
  })),
  form("/lines/projects/:/runs(/external)?/:", (projectId, external, runId) => {
    const route = withDecodedIds(
      { type: "lines", section: "runs", runSource: external ? "external" : "line" },
      { projectId, runId },
    );
    // A null here is final, since readFirstMatch does not go on to the `/lines/.+` form. A run
    // path with an inexact id is therefore rejected rather than shown as the list of runs.
    // linesRunRoutePath makes the same check when it builds the path.
    return isExactIdentity(route?.runId) ? route : null;
  }),
  form(`/lines/projects/:(?:/${anyOf(LINES_SECTIONS)})?`, (projectId, section) =>
    withDecodedIds(
      { type: "lines", section: member(LINES_SECTIONS, section) ?? "runs" },
      { projectId },
    ),
  ),
  fixed("/lines/.+", { type: "lines", section: "runs" }),
];

/**
 * Develop views of one project parse to a "project" route marked with `app`, not to a "develop"
 * route. Both project forms below spread this.
 */
const DEVELOP_PROJECT = { type: "project", section: "intelligence", app: "develop" } as const;

/**
 * The task form has to precede the project form, whose `(.*)` would also take "tasks/t1" and lose
 * the task. An unknown rest such as `/develop/projects/p/xyz` keeps the project and leaves the
 * subtab undefined, while other unknown paths end at the plain Develop route.
 */
export const DEVELOP_FORMS = [
  fixed("/develop/projects", { type: "develop", allProjects: true }),
  form(`/develop/${anyOf(DEVELOP_SECTIONS)}`, (section) => ({
    type: "develop",
    section: member(DEVELOP_SECTIONS, section),
  })),
  form(`/develop/projects/:/tasks/:(?:/${anyOf(DEVELOP_TASK_TABS)})?`, (projectId, taskId, tab) => {
    // A path without a tab means "steps", which is the tab that developTaskRoutePath leaves out.
    // An unknown tab does not get here: the form fails to match, and the project form below takes
    // the path.
    const taskTab = member(DEVELOP_TASK_TABS, tab) ?? "steps";
    const route = withDecodedIds(
      { ...DEVELOP_PROJECT, subtab: "work", taskTab },
      { projectId, taskId },
    );
    return isExactIdentity(route?.taskId) ? route : null;
  }),
  form("/develop/projects/:(?:/(.*))?", (projectId, rest) =>
    withDecodedIds(
      { ...DEVELOP_PROJECT, subtab: member(DEVELOP_PROJECT_SUBTABS, rest) },
      { projectId },
    ),
  ),
  fixed("/develop(?:/.+)?", { type: "develop" }),
];

const SHIFT_ITEM_SECTIONS = ["item", "meeting", "transcript"] as const;

/**
 * There is no catch-all here, so `/shift/a/b` gives null. An unknown knowledge or sources tab
 * falls back to the default tab instead. An entity path with one segment, such as
 * `/shift/entity/person`, reads it as the id and leaves the type undefined.
 */
export const SHIFT_FORMS = [
  form("/shift/knowledge(?:/:)?", (tab) => ({
    type: "shift",
    section: "knowledge",
    knowledgeTab: member(SHIFT_KNOWLEDGE_TABS, tab) ?? "search",
  })),
  form("/shift/sources(?:/:)?", (tab) => ({
    type: "shift",
    section: "sources",
    sourcesTab: member(SHIFT_SOURCES_TABS, tab) ?? "connections",
  })),
  form(`/shift/entity(?:/${anyOf(SHIFT_ENTITY_TYPES)})?/:`, (type, entityId) =>
    withDecodedIds(
      { type: "shift", section: "entity", entityType: member(SHIFT_ENTITY_TYPES, type) },
      { entityId },
    ),
  ),
  ...SHIFT_ITEM_SECTIONS.map((section) =>
    form(`/shift/${section}/:`, (id) => withDecodedIds({ type: "shift", section }, { id })),
  ),
  form("/shift/services/:/:", (service, view) =>
    isShiftServiceView(service, view)
      ? { type: "shift", section: "services", service, view }
      : null,
  ),
  fixed("/shift/services", { type: "shift", section: "services", service: "outlook", view: "all" }),
  form(`/shift(?:/${anyOf(SHIFT_SECTIONS)})?`, (section) => ({
    type: "shift",
    section: member(SHIFT_SECTIONS, section) ?? "today",
  })),
  form("/shift/tickets/:/:/:/:/:", (...segments) => {
    // Five segments are captured, one for each ticket field, and they must stay in the order of
    // the path. A null from the decoder becomes the result.
    const ticket = decodeTicketIdentity(segments);
    return ticket && { type: "shift", section: "tickets", ...ticket };
  }),
];

const FLOW_LIST_SECTIONS = [
  "overview",
  "blueprints",
  "instances",
  "templates",
  "recordings",
  "runs",
] as const;
/**
 * "versions" and "designer" exist only with a definition id, so `/flow/designer` matches no form.
 */
const FLOW_DEFINITION_SECTIONS = [
  "blueprints",
  "versions",
  "runs",
  "designer",
  "instances",
] as const;

/**
 * Children are recognized only after both ids: `/flow/runs/d/logs` is the run "logs" of definition
 * d, and `/flow/runs/d/r/logs` is the logs section of run r.
 */
const UNSCOPED_FLOW_FORMS = [
  form(`/flow(?:/${anyOf(FLOW_LIST_SECTIONS)})?`, (section) => ({
    type: "flow",
    section: member(FLOW_LIST_SECTIONS, section) ?? "overview",
  })),
  ...FLOW_DEFINITION_SECTIONS.map((section) =>
    form(`/flow/${section}/:`, (definitionId) =>
      withDecodedIds({ type: "flow", section }, { definitionId }),
    ),
  ),
  form(`/flow/runs/:/:(?:/${anyOf(FLOW_RUN_SECTIONS)})?`, (definitionId, runId, child) =>
    withDecodedIds(
      { type: "flow", section: "runs", runSection: member(FLOW_RUN_SECTIONS, child) },
      { definitionId, runId },
    ),
  ),
  form(
    `/flow/instances/:/:(?:/${anyOf(FLOW_INSTANCE_SECTIONS)})?`,
    (definitionId, instanceId, child) =>
      withDecodedIds(
        {
          type: "flow",
          section: "instances",
          instanceSection: member(FLOW_INSTANCE_SECTIONS, child),
        },
        { definitionId, instanceId },
      ),
  ),
];

export const FLOW_FORMS = [
  form("/flow/project/:/(.+)", (projectId, rest) => {
    // The project part is cut out and the rest is read as an ordinary Flow path, so
    // `/flow/project/p/runs/d` is read like `/flow/runs/d`. Only the unscoped forms are tried,
    // which rules out one project prefix nested in another.
    const route = readFirstMatch(UNSCOPED_FLOW_FORMS, `${FLOW_PREFIX}/${rest}`);
    // The other ids in `route` are decoded already, so only the project id is passed for decoding.
    // Decoding twice would change an id that contains the text "%2F".
    return route?.type === "flow" ? withDecodedIds(route, { projectId }) : null;
  }),
  ...UNSCOPED_FLOW_FORMS,
];
