/** Decides whether an extension's granted capabilities allow one request. */
import { normalizeCapabilityId } from "./capabilities";
import { grantMatchesResource, resourceWithinWorkspace } from "./resourceScopes";

export interface CapabilityRequest {
  readonly capability: string;
  /** A URL or host for network access, a path for file access. */
  readonly resource?: string;
  readonly workspaceRoot?: string;
}

export interface CapabilityDecision {
  readonly decision: "allow" | "deny";
  readonly reason: string;
}

type Granted = readonly string[] | null | undefined;

/** From the requested capability to the grant that also allows it; never the other way. */
const GRANT_ALIASES = new Map([
  ["pty.session", "terminal.session"],
  ["media.camera", "device.camera"],
  ["media.mic", "device.microphone"],
  ["screen.key", "screen.input"],
  ["screen.scroll", "screen.input"],
  ["screen.navigate", "screen.input"],
]);

const WORKSPACE_GRANTS = new Map([
  ["filesystem.read", "filesystem.workspace.read"],
  ["filesystem.list", "filesystem.workspace.read"],
  ["filesystem.tree", "filesystem.workspace.read"],
  ["filesystem.watch", "filesystem.workspace.read"],
  ["filesystem.write", "filesystem.workspace.write"],
  ["filesystem.search", "filesystem.workspace.search"],
]);

/** These look like grants of a relative path, but "filesystem.read" must not open a folder "read". */
const FILE_OPERATION_GRANTS = new Set([...WORKSPACE_GRANTS].flat());

export function decideCapability(granted: Granted, request: CapabilityRequest): CapabilityDecision {
  if (!granted?.length) return { decision: "deny", reason: "no capabilities granted" };
  const asked = normalizeCapabilityId(request.capability) ?? request.capability;
  const reason =
    allowedByName(granted, asked) ??
    allowedInWorkspace(granted, asked, request) ??
    allowedByResource(granted, asked, request);
  return reason
    ? { decision: "allow", reason }
    : { decision: "deny", reason: `capability '${asked}' not in granted set` };
}

export function isCapabilityAllowed(granted: Granted, request: CapabilityRequest): boolean {
  return decideCapability(granted, request).decision === "allow";
}

export function grantedSetHoldsCapability(granted: Granted, capability: string): boolean {
  return isCapabilityAllowed(granted, { capability });
}

function allowedByName(granted: readonly string[], asked: string): string | null {
  if (granted.includes(asked)) return `granted capability '${asked}'`;
  const alias = GRANT_ALIASES.get(asked);
  return alias && granted.includes(alias) ? `grant alias '${alias}' authorizes '${asked}'` : null;
}

function allowedInWorkspace(
  granted: readonly string[],
  asked: string,
  { resource, workspaceRoot }: CapabilityRequest,
): string | null {
  const grant = WORKSPACE_GRANTS.get(asked);
  if (!grant || !resource || !workspaceRoot || !granted.includes(grant)) return null;
  return resourceWithinWorkspace(resource, workspaceRoot)
    ? `workspace grant '${grant}' authorizes '${asked}' within the workspace`
    : null;
}

/** A grant counts only within its own family: a host grant allows no file write or process. */
function allowedByResource(
  granted: readonly string[],
  asked: string,
  { resource }: CapabilityRequest,
): string | null {
  if (!resource) return null;
  const grant = granted.find((candidate) => {
    const id = normalizeCapabilityId(candidate);
    if (!id || familyOf(id) !== familyOf(asked) || FILE_OPERATION_GRANTS.has(id)) return false;
    return grantMatchesResource(id, resource);
  });
  return grant ? `resource-scoped grant '${grant}' covers '${resource}'` : null;
}

function familyOf(capability: string): string | undefined {
  return capability.split(".", 1)[0];
}
