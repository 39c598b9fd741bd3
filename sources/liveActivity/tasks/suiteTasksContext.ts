import { createContext, useContext, useEffect, useId } from "react";
import type { SuiteTasksView } from "./suiteTasksView";

/** A project id asks for that project, null for all projects, and undefined for none. */
export type ProjectFocus = string | null | undefined;

export interface SuiteTasks extends SuiteTasksView {
  readonly accountId: string | null;
  readonly enabled: boolean;
  /** The keys of the expanded tree rows, shared by every sidebar under the provider. */
  readonly expanded: ReadonlySet<string>;
  toggle(key: string): void;
  reload(): Promise<void>;
  setFocus(readerId: string, focus?: ProjectFocus): void;
}

export const SuiteTasksContext = createContext<SuiteTasks | null>(null);

/** The provider's value, if there is one. It keeps `focus` loaded while the caller is mounted. */
export function useFocusedSuiteTasks(focus: ProjectFocus): SuiteTasks | null {
  const tasks = useContext(SuiteTasksContext);
  const readerId = useId();
  const setFocus = tasks?.enabled ? tasks.setFocus : undefined;
  useEffect(() => {
    setFocus?.(readerId, focus);
    return () => setFocus?.(readerId);
  }, [setFocus, readerId, focus]);
  return tasks;
}
