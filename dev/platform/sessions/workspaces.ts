/** An account's one project and one execution environment, and its workspaces in them. */
import { Refusal } from "../refusal";
import { newId } from "./routes";

export interface Workspace {
  readonly id: string;
  readonly title: string;
  readonly cwd: string;
  readonly projectId: string;
  readonly executionEnvironmentId: string;
}

/**
 * The project and the environment are made once and never replaced, while workspaces come and go
 * in the map. Every workspace is created with the ids of these two.
 */
export class Workspaces {
  readonly project;
  readonly environment;
  readonly initial: Workspace;
  private readonly workspaces = new Map<string, Workspace>();

  constructor(machineId: string, folder: string) {
    const now = Date.now();
    this.project = {
      id: newId("proj"),
      title: "Sample project",
      description: null,
      notesCount: 0,
      filesCount: 0,
      sessionsCount: 0,
      tasksCount: 0,
      createdAt: now,
      updatedAt: now,
    };
    this.environment = {
      id: newId("env"),
      name: "This computer",
      kind: "host",
      isDefault: true,
      lifecycleState: "running",
      healthStatus: "healthy",
      machineId,
    };
    // Has to be last, because `create` reads the ids of the project and the environment. `initial`
    // keeps this first object even after an update, so use its id to get the current state.
    this.initial = this.create({ title: "Sample project", cwd: folder });
  }

  list(): Workspace[] {
    return [...this.workspaces.values()];
  }

  get(id: string): Workspace {
    const workspace = this.workspaces.get(id);
    if (!workspace) throw new Refusal(404, "workspace_not_found");
    return workspace;
  }

  create(fields: Pick<Workspace, "title" | "cwd">): Workspace {
    const now = Date.now();
    // The generated fields follow the spread, so a caller cannot choose them.
    const workspace = {
      ...fields,
      id: newId("ws"),
      projectId: this.project.id,
      executionEnvironmentId: this.environment.id,
      state: "ready",
      createdAt: now,
      updatedAt: now,
    };
    this.workspaces.set(workspace.id, workspace);
    return workspace;
  }

  update(id: string, fields: object): Workspace {
    // An unknown id is refused by `get`. `id` comes after the given fields, so the map key and the
    // workspace's own id stay equal. The result is a new object, and copies handed out earlier do
    // not change.
    const workspace = { ...this.get(id), ...fields, id, updatedAt: Date.now() };
    this.workspaces.set(id, workspace);
    return workspace;
  }

  delete(id: string): void {
    // `get` turns the delete of an unknown id into a 404, which the map alone would ignore.
    this.workspaces.delete(this.get(id).id);
  }

  requireEnvironment(id: string) {
    if (id !== this.environment.id) throw new Refusal(404, "execution_environment_not_found");
    return this.environment;
  }
}
