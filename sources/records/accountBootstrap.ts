/** The account server's first snapshot of an account. Its rows are parsed by whoever stores them. */
export interface AccountBootstrap {
  readonly authSchema: number;
  readonly accountId: string;
  readonly machines?: readonly unknown[];
  readonly workspaces?: readonly unknown[];
  readonly sessions?: readonly unknown[];
  readonly projects?: readonly unknown[];
  /** The machine that comes with the desktop app, when the server runs on it. */
  readonly localMachine?: unknown;
}
