/** The account's project list, cached once for each scope. */
import { getEmbeddedExecutionTarget } from "@zanvo/zoda/host/targetOperations";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { createStore } from "@zanvo/zoda/lib/store";
import { requestJson } from "@zanvo/zoda/server/requests";
import {
  parseServerProjectList,
  type ServerProject,
  type ServerProjectScope,
  scopeAdmits,
} from "./serverProject";

export type ServerProjectsStatus = "idle" | "loading" | "refreshing" | "ready" | "error";

export interface ServerProjectsSnapshot {
  readonly projects: readonly ServerProject[];
  readonly status: ServerProjectsStatus;
  readonly error: string | null;
}

type Projects = readonly ServerProject[];

const NO_PROJECTS: Projects = [];

export function projectLoadStartStatus(loaded: boolean): ServerProjectsStatus {
  return loaded ? "refreshing" : "loading";
}

export function isInitialProjectLoad(status: ServerProjectsStatus): boolean {
  return status === "idle" || status === "loading";
}

class ServerProjectStore {
  private readonly state = createStore<ServerProjectsSnapshot>({
    projects: NO_PROJECTS,
    status: "idle",
    error: null,
  });
  /** Includes the requests of superseded loads. */
  private pendingRequests = 0;

  constructor(readonly scope: ServerProjectScope) {}

  readonly getSnapshot = this.state.getSnapshot;

  /** The first subscriber starts the load. A store that failed reloads only on `load`. */
  readonly subscribe = (listener: () => void): (() => void) => {
    const unsubscribe = this.state.subscribe(listener);
    if (this.getSnapshot().status === "idle") void this.load();
    return unsubscribe;
  };

  /** Never rejects: a failure shows in the snapshot. */
  readonly load = async (): Promise<void> => {
    const { projects } = this.getSnapshot();
    const loading = { projects, status: projectLoadStartStatus(this.loaded), error: null };
    this.state.set(loading);
    // The host would merge this GET with a pending one, whose list may predate a change.
    const init: RequestInit = this.pendingRequests > 0 ? { cache: "no-store" } : {};
    this.pendingRequests += 1;
    const outcome = await fetchProjects(this.scope, init).then(
      (fetched): ServerProjectsSnapshot => ({ projects: fetched, status: "ready", error: null }),
      (error): ServerProjectsSnapshot => ({ projects, status: "error", error: messageOf(error) }),
    );
    this.pendingRequests -= 1;
    // Every newer load, local change or reset replaces the snapshot, and so supersedes this load.
    if (this.getSnapshot() === loading) this.state.set(outcome);
  };

  get loaded(): boolean {
    return !isInitialProjectLoad(this.getSnapshot().status);
  }

  fill(projects: Projects): void {
    this.state.set({ projects, status: "ready", error: null });
  }

  clear(): void {
    this.state.set({ projects: NO_PROJECTS, status: "idle", error: null });
  }
}

const stores = new Map<ServerProjectScope, ServerProjectStore>();
let clearCount = 0;

export function serverProjectStore(scope: ServerProjectScope): ServerProjectStore {
  const store = stores.get(scope) ?? new ServerProjectStore(scope);
  stores.set(scope, store);
  return store;
}

export function refreshServerProjects(scope: ServerProjectScope = "all"): Promise<void> {
  return serverProjectStore(scope).load();
}

/** Fills all three scopes from the account bootstrap. An invalid list throws and changes nothing. */
export function hydrateServerProjects(list: unknown): void {
  const projects = parseServerProjectList(list);
  for (const scope of ["all", "work", "personal"] as const) {
    serverProjectStore(scope).fill(projects.filter((project) => scopeAdmits(scope, project)));
  }
}

export function clearServerProjectsCache(): void {
  clearCount += 1;
  for (const store of stores.values()) store.clear();
}

/** Returns a test that turns false once the cache is cleared, as it is when the account changes. */
export function watchProjectCacheOwner(): () => boolean {
  const countAtStart = clearCount;
  return () => clearCount === countAtStart;
}

/** A new project goes first; a known one keeps its position. */
export function upsertServerProjectCache(project: ServerProject): void {
  changeLoadedStores((projects, scope) => {
    if (projects.some(({ id }) => id === project.id))
      return replaceProject(projects, scope, project);
    return scopeAdmits(scope, project) ? [project, ...projects] : projects;
  });
}

/** Never adds the project to a store that lacks it. */
export function patchServerProjectCache(id: string, patch: Partial<ServerProject>): void {
  changeLoadedStores((projects, scope) => {
    const current = projects.find((project) => project.id === id);
    return current ? replaceProject(projects, scope, { ...current, ...patch, id }) : projects;
  });
}

export function removeServerProjectFromCache(id: string): void {
  changeLoadedStores((projects) => projects.filter((project) => project.id !== id));
}

function changeLoadedStores(
  change: (projects: Projects, scope: ServerProjectScope) => Projects,
): void {
  for (const store of stores.values()) {
    if (store.loaded) store.fill(change(store.getSnapshot().projects, store.scope));
  }
}

function replaceProject(
  projects: Projects,
  scope: ServerProjectScope,
  next: ServerProject,
): Projects {
  return scopeAdmits(scope, next)
    ? projects.map((project) => (project.id === next.id ? next : project))
    : projects.filter((project) => project.id !== next.id);
}

async function fetchProjects(scope: ServerProjectScope, init: RequestInit): Promise<Projects> {
  const target = getEmbeddedExecutionTarget();
  if (target?.listProjects) {
    // An embedded target lists all scopes at once.
    return parseServerProjectList(await target.listProjects()).filter((project) =>
      scopeAdmits(scope, project),
    );
  }
  return parseServerProjectList(
    await requestJson(scope === "all" ? "/v1/projects" : `/v1/projects?scope=${scope}`, init),
  );
}
