/** The app's over-the-air updates: they find, check, keep and start a downloadable UI. */
export interface UpdateEngine {
  readonly isEnabled: boolean;
  readonly runtimeVersion: string | null;
  /** Of the downloaded update that runs, or of the package's own UI where the device gives it an id. */
  readonly updateId: string | null;
  /** Of the UI that runs, as its publisher wrote it. */
  readonly manifest: unknown;
  /** The UI that runs is the one of the app's package. */
  readonly isEmbeddedLaunch: boolean;
  /** Sent with every later request for a manifest or an asset. */
  setRequestHeaders(headers: Readonly<Record<string, string>>): void;
  checkForUpdate(): Promise<OfferedUpdate>;
  /** Downloads what is offered, checks it and keeps it for the next start. */
  fetchUpdate(): Promise<FetchedUpdate>;
  /** Starts the app anew, with the update downloaded last. */
  reload(screen: ReloadScreen): Promise<void>;
}

export interface OfferedUpdate {
  readonly isAvailable: boolean;
  readonly isRollBackToEmbedded: boolean;
  readonly manifest?: unknown;
}

export interface FetchedUpdate {
  readonly isNew: boolean;
  readonly isRollBackToEmbedded: boolean;
  readonly manifest?: unknown;
}

/** Covers the app while it starts anew. */
export interface ReloadScreen {
  readonly backgroundColor: string;
  readonly fade: boolean;
}
