/** The places where the host renders contributions. Extensions name a place; they never add one. */
import type { ContractId } from "../contracts/providesEntries";

type Platforms = readonly ("web" | "ios" | "android")[];

/**
 * Describes a place as data: which contributions may target it, what draws them and within which
 * limits. The lookups treat `status` as the switch, so a planned placement is known by id but
 * yields no limits to render with.
 */
export interface ExtensionUiPlacement {
  readonly id: string;
  /** A planned placement is a valid target that has no renderer yet. */
  readonly status: "supported" | "planned";
  /**
   * These are contract ids, not renderer names: an "action" is drawn by "host-menu" in one place
   * and by "host-command-palette" in another.
   */
  readonly contributions: readonly ContractId[];
  /**
   * When `platforms` is a record, its keys are names from this list. "settings.extensions" has
   * "host-form" here and gives it a platform list of its own there.
   */
  readonly renderers: readonly string[];
  /** The names of the values that the host hands to a contribution. */
  readonly context: readonly string[];
  /** One list for all renderers, or a list for each. */
  readonly platforms: Platforms | Readonly<Record<string, Platforms>>;
  /**
   * Derived from the helper's return value, so a limit added there becomes part of this type as
   * well.
   */
  readonly limits: Readonly<ReturnType<typeof limits>>;
}

/**
 * Many entries share this one array, so a change here reaches all of them.
 */
const EVERYWHERE: Platforms = ["web", "ios", "android"];
/**
 * `as const` keeps "web" a literal; a plain `string[]` would not fit `Platforms`.
 */
const SURFACE_PLATFORMS = { a2ui: EVERYWHERE, "sandboxed-web": ["web"] } as const;
/**
 * Spread after the more specific ids where a place takes both: "zoda.sidebar" ends up with five
 * contributions, two of its own and these three.
 */
const SURFACES = ["ui-surface", "a2ui-surface", "sandboxed-web-ui"] as const;
const SESSION_CONTEXT = ["sessionId", "projectId"];
/**
 * Spreading copies the names, so this list has four and `SESSION_CONTEXT` keeps its two.
 */
const PANEL_CONTEXT = [...SESSION_CONTEXT, "workspaceId", "machineId"];

/**
 * Ids must be unique: the registry indexes this list by id, so a later duplicate would hide the
 * earlier entry from lookups. The order counts too, because the published id lists follow it.
 * Before an entry is set to "planned" or removed, check the host placements, which fail to load if
 * one of theirs is not supported.
 */
const placements: readonly ExtensionUiPlacement[] = [
  {
    id: "shell.strip.status",
    status: "supported",
    contributions: ["status-button"],
    renderers: ["host-status-button"],
    context: ["workspaceId", "machineId"],
    platforms: EVERYWHERE,
    limits: limits(16, 512, 48, 36),
  },
  {
    id: "drawer.strip",
    status: "supported",
    contributions: ["status-button"],
    renderers: ["host-status-button"],
    context: ["workspaceId", "machineId"],
    platforms: ["web"],
    limits: limits(16, 512, 48, 36),
  },
  {
    id: "mobile.sidebar",
    status: "supported",
    contributions: ["status-button"],
    renderers: ["host-status-button"],
    context: ["workspaceId", "machineId"],
    platforms: EVERYWHERE,
    limits: limits(16, 512, 48, 36),
  },
  {
    id: "context-menu.message",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-menu"],
    context: SESSION_CONTEXT,
    platforms: EVERYWHERE,
    limits: limits(12, 96, 0, 0),
  },
  {
    id: "context-menu.project",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-menu"],
    context: SESSION_CONTEXT,
    platforms: EVERYWHERE,
    limits: limits(12, 96, 0, 0),
  },
  {
    id: "context-menu.file",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-menu"],
    context: ["sessionId"],
    platforms: EVERYWHERE,
    limits: limits(12, 96, 0, 0),
  },
  {
    id: "zoda.sidebar",
    status: "supported",
    contributions: ["sidebar-view", "view-patch", ...SURFACES],
    renderers: ["a2ui", "sandboxed-web"],
    context: PANEL_CONTEXT,
    platforms: SURFACE_PLATFORMS,
    limits: limits(16, 160, 420, 960),
  },
  {
    id: "zoda.sidebar.footer",
    status: "supported",
    contributions: ["view-patch", ...SURFACES],
    renderers: ["a2ui", "sandboxed-web"],
    context: PANEL_CONTEXT,
    platforms: SURFACE_PLATFORMS,
    limits: limits(8, 160, 420, 240),
  },
  {
    id: "suite.nav.primary",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-navigation"],
    context: ["projectId"],
    platforms: EVERYWHERE,
    limits: limits(16, 48, 0, 0),
  },
  {
    id: "command-palette",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-command-palette"],
    context: SESSION_CONTEXT,
    platforms: EVERYWHERE,
    limits: limits(64, 96, 640, 720),
  },
  {
    id: "zoda.message.footer",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-message-actions"],
    context: SESSION_CONTEXT,
    platforms: EVERYWHERE,
    limits: limits(4, 32, 320, 48),
  },
  {
    id: "settings.extensions",
    status: "supported",
    contributions: ["settings-panel", ...SURFACES],
    renderers: ["a2ui", "sandboxed-web", "host-form"],
    context: ["projectId"],
    platforms: { ...SURFACE_PLATFORMS, "host-form": EVERYWHERE },
    limits: limits(16, 160, 720, 960),
  },
  {
    id: "settings.extensions.header",
    status: "supported",
    contributions: ["view-patch", ...SURFACES],
    renderers: ["a2ui", "sandboxed-web"],
    context: ["projectId"],
    platforms: SURFACE_PLATFORMS,
    limits: limits(4, 160, 720, 180),
  },
  {
    id: "settings.appearance",
    status: "planned",
    contributions: ["theme"],
    renderers: ["host-theme"],
    context: ["accountId"],
    platforms: EVERYWHERE,
    limits: limits(16, 96, 0, 0),
  },
  {
    id: "os.theme",
    status: "planned",
    contributions: ["theme"],
    renderers: ["host-theme"],
    context: ["accountId"],
    platforms: EVERYWHERE,
    limits: limits(16, 96, 0, 0),
  },
  {
    id: "zoda.composer",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-composer-actions"],
    context: ["sessionId", "projectId", "draftHandle"],
    platforms: EVERYWHERE,
    limits: limits(4, 48, 320, 64),
  },
  {
    id: "zoda.main-panel",
    status: "supported",
    contributions: SURFACES,
    renderers: ["a2ui", "sandboxed-web"],
    context: PANEL_CONTEXT,
    platforms: SURFACE_PLATFORMS,
    limits: limits(8, 160, 1600, 1200),
  },
  {
    id: "zoda.bottom-panel",
    status: "supported",
    contributions: SURFACES,
    renderers: ["a2ui", "sandboxed-web"],
    context: PANEL_CONTEXT,
    platforms: SURFACE_PLATFORMS,
    limits: limits(8, 160, 1600, 640),
  },
  {
    id: "zoda.status",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-status-indicator"],
    context: SESSION_CONTEXT,
    platforms: EVERYWHERE,
    limits: limits(8, 64, 360, 40),
  },
  {
    id: "suite.entity.actions",
    status: "planned",
    contributions: ["action"],
    renderers: ["host-entity-actions"],
    context: ["recordRef", "recordVersion"],
    platforms: EVERYWHERE,
    limits: limits(8, 320, 480, 160),
  },
  {
    id: "zoda.notifications",
    status: "supported",
    contributions: ["action"],
    renderers: ["host-notification-action"],
    context: ["sessionId", "projectId", "eventId"],
    platforms: EVERYWHERE,
    limits: limits(8, 96, 420, 160),
  },
  {
    id: "workflow.configuration",
    status: "planned",
    contributions: ["tool", "settings-panel"],
    renderers: ["a2ui", "host-form"],
    context: ["projectId"],
    platforms: EVERYWHERE,
    limits: limits(32, 160, 720, 960),
  },
];

/**
 * The whole contract is frozen in place at load, including the table and the shared lists above,
 * so importers can hold references without being able to change it for each other.
 * `actionPayloadBytes` is compared with the UTF-8 length of the payload's JSON: 32768 bytes still
 * pass, 32769 are refused.
 */
export const EXTENSION_UI_PLACEMENT_CONTRACT = deepFreeze({
  $schema: "https://json-schema.org/draft/2020-12/schema",
  contract: "zanvo.extension-ui-placements.v1",
  description:
    "Placements are owned by the host. Each `contributions` entry is a contract id. Every known placement id is a valid contract target, but only supported placements have a mounted renderer.",
  budgets: {
    actionPayloadBytes: 32768,
    actionsPerSecond: 5,
    bridgeMessagesPerSecond: 20,
    bridgeMessageBytes: 65536,
    maxAssets: 32,
    maxAssetBytes: 1048576,
    maxTreeDepth: 32,
    maxTreeNodes: 4096,
    maxTextBytes: 65536,
  },
  placements,
} as const);

/**
 * Being a function declaration, it is hoisted and can be called by the table above. All four
 * arguments are numbers, so only their order tells them apart: `limits(4, 32, 320, 48)` means 4
 * items, labels of 32 bytes, width 320 and height 48. Labels are measured in UTF-8 bytes, where
 * "é" counts as two. The first two must be integers of at least 1, or the placement shows no
 * actions.
 */
function limits(
  maxItems: number,
  maxLabelBytes: number,
  maxSurfaceWidth: number,
  maxSurfaceHeight: number,
) {
  return { maxItems, maxLabelBytes, maxSurfaceWidth, maxSurfaceHeight };
}

/**
 * Freezes a value and everything inside it, and returns the same object, not a copy. The recursion
 * does not remember where it has been: a list shared by several entries is just frozen again, but
 * a cycle would never end.
 */
function deepFreeze<Value>(value: Value): Value {
  // The null check is needed because `typeof null` is also "object", and `Object.values(null)`
  // throws.
  if (typeof value === "object" && value !== null) {
    // `Object.freeze` affects only the object's own properties, so each member has to be frozen in
    // turn, down from the contract to an entry's `limits`.
    for (const member of Object.values(Object.freeze(value))) deepFreeze(member);
  }
  return value;
}
