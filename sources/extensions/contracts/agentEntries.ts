/** Summarizes the tools and skills that extensions offer to coding agents. */
import { textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { CONTRACT_IDS, contractCount, contractEntries } from "./providesEntries";

/** The grants without which an extension's tools stay inactive. */
export const TOOL_INVOKE_ACTIONS = ["tool.invoke"] as const;

interface Providing {
  readonly provides?: unknown;
}

export interface AgentManifest extends Providing {
  readonly id: string;
  readonly name?: string;
  readonly version?: string;
}

/**
 * The ids in both sets and the keys of the grant map are matched against the manifest `id`. Ids
 * without a manifest in `catalog` have no effect on the result.
 */
export interface AgentProvidesInput {
  readonly catalog: readonly AgentManifest[];
  readonly installedIds: ReadonlySet<string>;
  readonly startedIds: ReadonlySet<string>;
  readonly grantedByExtensionId: ReadonlyMap<string, readonly string[]>;
}

/**
 * `active` tells whether the entry can be used now. Tools and skills reach it by different rules,
 * set in `agentExtension`.
 */
interface AgentRow {
  readonly extensionId: string;
  readonly extensionName?: string;
  readonly extensionVersion?: string;
  readonly id: string;
  readonly title?: string;
  readonly description?: string;
  readonly installed: boolean;
  readonly active: boolean;
}

export interface AgentToolRow extends AgentRow {
  readonly name: string;
  readonly namespacedName: string;
}

export interface AgentSkillRow extends AgentRow {
  readonly path?: string;
}

export interface AgentExtension extends Omit<AgentManifest, "provides"> {
  readonly installed: boolean;
  readonly started: boolean;
  readonly toolsActive: boolean;
  readonly skillsActive: boolean;
  readonly tools: readonly AgentToolRow[];
  readonly skills: readonly AgentSkillRow[];
}

/**
 * Counts what the manifest declares, whether or not the extension is installed, started or
 * granted.
 */
export function countAgentProvidesEntries(provides: unknown) {
  return {
    toolCount: contractCount(provides, CONTRACT_IDS.tool),
    skillCount: contractCount(provides, CONTRACT_IDS.skill),
    mcpServerCount: contractCount(provides, CONTRACT_IDS.mcpServer),
  };
}

export function extractAgentProvidesSummary({ provides }: Providing) {
  const counts = countAgentProvidesEntries(provides);
  return {
    ...counts,
    hasAgentTools: counts.toolCount > 0,
    hasAgentSkills: counts.skillCount > 0,
    hasAgentMcpServers: counts.mcpServerCount > 0,
  };
}

export function manifestHasAgentTools(manifest: Providing): boolean {
  return extractAgentProvidesSummary(manifest).hasAgentTools;
}

export function manifestHasAgentSkills(manifest: Providing): boolean {
  return extractAgentProvidesSummary(manifest).hasAgentSkills;
}

/**
 * Characters other than ASCII letters and digits each become one underscore: "com.vendor" with
 * "read-file" gives "ext__com_vendor__read_file". The replacement loses information, so the id
 * cannot be recovered from the name; rows keep `extensionId` for that.
 */
export function namespacedToolName(extensionId: string, toolName: string): string {
  const plain = (text: string) => text.replace(/[^A-Za-z0-9]/g, "_");
  return `ext__${plain(extensionId)}__${plain(toolName)}`;
}

/** The extensions that have a tool or a skill, ordered by name. */
export function buildAgentProvidesEntriesList(input: AgentProvidesInput) {
  // `filter` returns a new array, so the sort does not reorder the caller's catalog. Extensions
  // without a name compare as empty text and come first.
  const extensions = input.catalog
    .map((manifest) => agentExtension(manifest, input))
    .filter(({ tools, skills }) => tools.length + skills.length > 0)
    .sort((left, right) => (left.name ?? "").localeCompare(right.name ?? ""));
  // Taken from the filtered and sorted extensions, so the totals agree with the rows in
  // `extensions`.
  const tools = extensions.flatMap((extension) => extension.tools);
  const skills = extensions.flatMap((extension) => extension.skills);
  return {
    extensions,
    totals: {
      tools: tools.length,
      skills: skills.length,
      activeTools: tools.filter(({ active }) => active).length,
      activeSkills: skills.filter(({ active }) => active).length,
    },
  };
}

function agentExtension(manifest: AgentManifest, input: AgentProvidesInput): AgentExtension {
  const { id, name, version, provides } = manifest;
  const installed = input.installedIds.has(id);
  // A started id that is not installed does not count as started, which keeps its tools and skills
  // inactive too.
  const started = installed && input.startedIds.has(id);
  const granted = input.grantedByExtensionId.get(id) ?? [];
  // Needs every listed grant on top of a started extension. An extension missing from the grant
  // map is treated as having none.
  const toolsActive = started && TOOL_INVOKE_ACTIONS.every((grant) => granted.includes(grant));

  // An entry with neither an id nor a name yields null, and the callers leave it out because
  // nothing could identify its row.
  const row = (entry: UnknownRecord, active: boolean): AgentRow | null => {
    const rowId = textOf(entry, "id") ?? textOf(entry, "name");
    if (!rowId) return null;
    return {
      extensionId: id,
      extensionName: name,
      extensionVersion: version,
      id: rowId,
      title: textOf(entry, "title") ?? undefined,
      description: textOf(entry, "description") ?? undefined,
      installed,
      active,
    };
  };
  const tools = contractEntries(provides, CONTRACT_IDS.tool).flatMap((entry) => {
    const tool = row(entry, toolsActive);
    if (!tool) return [];
    // The name shown to agents prefers `name`, while the row id prefers `id`. An entry with id
    // "t1" and name "search" gets the row id "t1" and a namespaced name ending in "__search".
    const toolName = textOf(entry, "name") ?? tool.id;
    return { ...tool, name: toolName, namespacedName: namespacedToolName(id, toolName) };
  });
  const skills = contractEntries(provides, CONTRACT_IDS.skill).flatMap((entry) => {
    // Skills need no grant: a started extension without "tool.invoke" has active skills but
    // inactive tools.
    const skill = row(entry, started);
    return skill ? { ...skill, path: textOf(entry, "path") ?? undefined } : [];
  });
  return {
    id,
    name,
    version,
    installed,
    started,
    toolsActive,
    skillsActive: started,
    tools,
    skills,
  };
}
