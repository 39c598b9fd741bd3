/** A machine that the client itself provides. */
export interface EmbeddedExecutionTarget {
  readonly executionEnvironmentId: string;
  readonly machineId: string;
  readonly label?: string;
  readonly description?: string;
  readonly defaultCwd?: string;
  /** A folder may be typed by hand. */
  readonly supportsTypedPath?: boolean;
  listProjects?(): Promise<unknown>;
  createProject?(project: {
    readonly title: string;
    readonly description?: string | null;
    readonly workspace?: unknown;
  }): Promise<unknown>;
}

/**
 * Starts and resumes sessions and lists models for an embedded target, in place of the code server.
 * It comes from outside this client, so callers parse what it returns.
 */
export interface ZanvoZodaTargetRuntime {
  readonly embeddedTarget?: EmbeddedExecutionTarget;
  startSession?(request: object): Promise<unknown>;
  resumeSession?(request: object): Promise<unknown>;
  listModels?(machineId: string, integrationAccountId: string | null): Promise<unknown>;
  readonly settingsCapabilities?: Readonly<Record<string, boolean>>;
}
