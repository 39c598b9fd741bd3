/** Reads a manifest's `provides` list: what an extension contributes, and under which contract. */
import {
  asArray,
  asRecord,
  definedFields,
  isRecord,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";

/**
 * The values are what manifests write before the "@" of an entry's `type`, so changing one makes
 * existing entries stop matching. The keys matter only to code: `dataSource` stands for "source".
 * Parsing does not consult this list, so an entry of an unlisted contract is still read.
 */
export const CONTRACT_IDS = {
  tool: "tool",
  skill: "skill",
  mcpServer: "mcp-server",
  action: "action",
  dataSource: "source",
  kind: "kind",
  llmProvider: "llm-provider",
  providerFamily: "provider-family",
  agentRuntime: "agent-runtime",
  gitProvider: "git-provider",
  storageProvider: "storage-provider",
  healthProbe: "health-probe",
  backgroundService: "background-service",
  uiSurface: "ui-surface",
  a2uiSurface: "a2ui-surface",
  sandboxedWebUi: "sandboxed-web-ui",
  theme: "theme",
  statusButton: "status-button",
  sidebarView: "sidebar-view",
  settingsPanel: "settings-panel",
  viewPatch: "view-patch",
} as const;

export type ContractId = (typeof CONTRACT_IDS)[keyof typeof CONTRACT_IDS];

export const UI_SURFACE_CONTRACT_IDS = [
  CONTRACT_IDS.uiSurface,
  CONTRACT_IDS.a2uiSurface,
  CONTRACT_IDS.sandboxedWebUi,
  CONTRACT_IDS.theme,
] as const;

/**
 * Version numbers cannot start with zero, so each version has one spelling. Without the global
 * flag, `exec` keeps no position between calls, and the shared pattern can be reused.
 */
const CONTRACT_REFERENCE = /^([a-z][a-z0-9-]*)@([1-9][0-9]*)$/;
/**
 * The largest signed 32-bit integer, 2147483647.
 */
const MAX_CONTRACT_VERSION = 2 ** 31 - 1;

/** An element of `provides` as the server sent it. */
export type ProvidesEntry = UnknownRecord & { readonly id: string; readonly type: string };

export interface ContractReference {
  readonly contractId: string;
  readonly contractVersion: number;
}

export interface ProvidesImplementation extends ContractReference {
  readonly id: string;
  readonly runtime: string;
  readonly component?: string;
  readonly world?: string;
  readonly configuration?: string;
  readonly context?: string;
  readonly targetApplications: readonly string[];
  readonly fields: UnknownRecord;
  readonly permissions: readonly string[];
  /**
   * The whole entry, including keys that have no property of their own here.
   */
  readonly raw: UnknownRecord;
  /** "/provides/" and the entry's index, skipped entries included. */
  readonly pointer: string;
}

/** An implementation merged with its contract's fields, which the publisher wrote unchecked. */
export type ContractEntry = UnknownRecord & { readonly id: string };

/** Parses "<contract id>@<major version>". */
export function parseContractReference(value: unknown): ContractReference | null {
  // "tool@2" gives "tool" and "2". When the value is not a string or does not match, the empty
  // list leaves both names undefined.
  const [, contractId, version] =
    (typeof value === "string" && CONTRACT_REFERENCE.exec(value)) || [];
  const contractVersion = Number(version);
  // After a failed match `contractId` is undefined, which settles the result before the NaN
  // version matters. A very long version loses precision or becomes Infinity, but still exceeds
  // the limit.
  return contractId && contractVersion <= MAX_CONTRACT_VERSION
    ? { contractId, contractVersion }
    : null;
}

/**
 * Undefined means that there was no list, which differs from an empty one. This check is looser
 * than `readProvidesImplementations`: an empty id or a `type` that is no contract reference stays
 * in.
 */
export function readPlatformProvides(value: unknown): ProvidesEntry[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value.filter(
    (entry) => isRecord(entry) && typeof entry.id === "string" && typeof entry.type === "string",
  );
}

export function readImplementations(document: unknown): ProvidesImplementation[] {
  return readProvidesImplementations(asRecord(document).provides);
}

/** Skips the entries that lack an id, a runtime or a contract reference. */
export function readProvidesImplementations(provides: unknown): ProvidesImplementation[] {
  // The index is taken from the original list, before `flatMap` drops the refused entries, so each
  // pointer leads back to the right element of the manifest.
  return asArray(provides).flatMap((entry, index) => readEntry(asRecord(entry), index) ?? []);
}

/** Whatever their major version. */
export function ofContract(
  implementations: readonly ProvidesImplementation[],
  contractId: string,
): ProvidesImplementation[] {
  return implementations.filter((implementation) => implementation.contractId === contractId);
}

/**
 * With the prefix "acme", the tool "run" becomes "acme.tool.run". The contract version is not part
 * of it, so entries that differ only in version share one id.
 */
export function capabilityId(prefix: string, { contractId, id }: ProvidesImplementation): string {
  return `${prefix}.${contractId}.${id}`;
}

export function flattenImplementation(implementation: ProvidesImplementation): ContractEntry {
  const { fields, id, component, world, configuration, context, targetApplications } =
    implementation;
  // The order of the spreads decides who wins: the publisher's fields come first, so they cannot
  // override the id or the properties set after them. A property that the entry itself lacks is
  // not written, and a field of that name then shows through: `component` may come from either
  // place.
  return {
    ...fields,
    id,
    ...definedFields({ component, world, configuration, context }),
    ...(targetApplications.length > 0 && { targetApplications: [...targetApplications] }),
  };
}

export function contractEntries(provides: unknown, contractId: string): ContractEntry[] {
  return contractsEntries(provides, [contractId]);
}

/** Grouped by contract, in the order of `contractIds`. */
export function contractsEntries(
  provides: unknown,
  contractIds: readonly string[],
): ContractEntry[] {
  // The list is read once and then filtered for each contract. Themes and tools that alternate in
  // the manifest come out as two runs, each in manifest order. A contract id passed twice yields
  // its entries twice.
  const implementations = readProvidesImplementations(provides);
  return contractIds.flatMap((id) => ofContract(implementations, id).map(flattenImplementation));
}

/**
 * Counts only entries that could be read, so a theme without a runtime does not count.
 */
export function contractCount(provides: unknown, contractId: string): number {
  return ofContract(readProvidesImplementations(provides), contractId).length;
}

function readEntry(raw: UnknownRecord, index: number): ProvidesImplementation | null {
  const id = nonEmpty(raw.id);
  const runtime = nonEmpty(raw.runtime);
  const contract = parseContractReference(raw.type);
  // These three are the only grounds for refusing an entry. Anything else that is missing or
  // malformed becomes undefined or empty, and the entry stays.
  if (!id || !runtime || !contract) return null;
  return {
    id,
    ...contract,
    runtime,
    component: nonEmpty(raw.component),
    world: nonEmpty(raw.world),
    configuration: nonEmpty(raw.configuration),
    context: nonEmpty(raw.context),
    targetApplications: nonEmptyTexts(raw.targetApplications),
    fields: asRecord(raw.fields),
    permissions: nonEmptyTexts(raw.permissions),
    raw,
    pointer: `/provides/${index}`,
  };
}

/** Not trimmed: a blank text counts as a text. */
export function nonEmpty(value: unknown): string | undefined {
  return typeof value === "string" && value !== "" ? value : undefined;
}

/**
 * Drops unusable items one by one instead of refusing the list: ["", 1, "app"] gives ["app"].
 */
function nonEmptyTexts(value: unknown): string[] {
  return asArray(value).flatMap((item) => nonEmpty(item) ?? []);
}
