/** The app's own native modules for showing ongoing work. Callers check whatever they return. */

/** `ZanvoLiveNotification`: the ongoing summary notification. */
export interface LiveNotificationModule {
  /** Resolves to false only when the notification was not shown. */
  show(notificationJson: string): Promise<unknown>;
  cancel(): Promise<unknown>;
  /** Returns and forgets the actions that the user took on the summary. */
  drainPendingActions(): Promise<unknown>;
  /** Resolves to true when a push has redrawn the summary since the last call. */
  consumePushRendered?(): Promise<unknown>;
  getCapabilities?(): Promise<unknown>;
  addListener(event: "zanvoLiveAction", listener: () => void): { remove(): void };
}

/** `ZanvoLiveSurfaces`: widgets, the tile and live updates. An older app may lack any operation. */
export interface LiveSurfacesModule {
  setSnapshot?(snapshotJson: string): Promise<unknown>;
  getCapabilities?(): Promise<unknown>;
  requestAssistantRole?(): Promise<unknown>;
  openAppLink?(link: string): Promise<unknown>;
}
