/** Optional machine and workflow reads of the default host, each with its own "not available" error. */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHostMachines } from "@zanvo/zoda/host/hostGroups";
import type { WorkflowRunHistory, WorkflowRunHistoryOptions } from "@zanvo/zoda/host/hostTypes";

type Machines = ZanvoZodaHostMachines;

/**
 * The `??` tests whether the host has the function, not what it resolves to: a missing one gives
 * undefined and leads to the error, while a returned promise is passed on even if it resolves to
 * null. Being async turns the throw into a rejection. The functions below work the same way.
 */
export const listZanvoZodaMachineBrowseRoots: Machines["listBrowseRoots"] = async (...args) =>
  hostMachines().listBrowseRoots?.(...args) ?? notAvailable("Machine root browsing");

export const browseZanvoZodaMachineDirectory: Machines["browseDirectory"] = async (...args) =>
  hostMachines().browseDirectory?.(...args) ?? notAvailable("Pre-project machine browsing");

export const createZanvoZodaMachineDirectory: Machines["createDirectory"] = async (...args) =>
  hostMachines().createDirectory?.(...args) ?? notAvailable("Machine folder creation");

export const getZanvoZodaMachineControlContext: Machines["getControlContext"] = async (...args) =>
  hostMachines().getControlContext?.(...args) ?? notAvailable("Machine project-root authorization");

export const listZanvoZodaMachineDirectory: Machines["listDirectory"] = async (...args) =>
  hostMachines().listDirectory?.(...args) ?? notAvailable("Machine directory browsing");

export const runZanvoZodaMachineCommand: Machines["runCommand"] = async (...args) =>
  hostMachines().runCommand?.(...args) ?? notAvailable("Machine command execution");

export async function fetchZanvoZodaWorkflowRunHistory(
  workspaceId: string,
  options: WorkflowRunHistoryOptions = {},
): Promise<WorkflowRunHistory> {
  // Looked up in the host's `api` group and not among the machines, with the same fallback when
  // the function is absent.
  return (
    getDefaultZanvoZodaHost().api.fetchWorkflowRunHistory?.(workspaceId, options) ??
    notAvailable("Workflow run history")
  );
}

/**
 * Reads the default host on each call, so a replaced host takes effect at once.
 */
function hostMachines(): Partial<Machines> {
  return getDefaultZanvoZodaHost().machines ?? {};
}

/**
 * Returning `never` lets the call stand after `??` without widening the result type.
 */
function notAvailable(operation: string): never {
  throw new Error(`${operation} is not available in this host.`);
}
