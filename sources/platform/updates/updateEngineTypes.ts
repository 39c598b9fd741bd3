/**
 * The app's over-the-air update engine: it finds, verifies, stores and launches a downloadable UI.
 */
export interface UpdateEngine {
  readonly isEnabled: boolean;
  readonly runtimeVersion: string | null;
  /** The id of the running update, or of the embedded UI if the device assigns it one. */
  readonly updateId: string | null;
  /** The running UI's manifest, as its publisher wrote it. */
  readonly manifest: unknown;
  /** True when the running UI is the one embedded in the app's package. */
  readonly isEmbeddedLaunch: boolean;
  /** Sets the headers for every later manifest and asset request. */
  setRequestHeaders(headers: Readonly<Record<string, string>>): void;
  checkForUpdate(): Promise<OfferedUpdate>;
  /** Downloads the offered update, verifies it and stores it for the next start. */
  fetchUpdate(): Promise<FetchedUpdate>;
  /** Restarts the app with the most recently downloaded update. */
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

/** The screen that covers the app while it restarts. */
export interface ReloadScreen {
  readonly backgroundColor: string;
  readonly fade: boolean;
}
