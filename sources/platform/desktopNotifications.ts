import type { UnknownRecord } from "@zanvo/zoda/lib/records";

export interface DesktopNotification {
  readonly id: number;
  readonly title: string;
  readonly body?: string;
  readonly group?: string;
  readonly actionTypeId?: string;
  readonly silent?: boolean;
  readonly extra: UnknownRecord;
}

export interface DesktopAction {
  readonly id: string;
  readonly title: string;
  readonly foreground?: boolean;
  readonly destructive?: boolean;
  readonly input?: boolean;
}

/** The desktop shell's notification service. Some systems reject the last four operations. */
export interface DesktopNotificationService {
  isPermissionGranted(): Promise<boolean>;
  requestPermission(): Promise<unknown>;
  send(notification: DesktopNotification): void;
  remove(id: number): Promise<void>;
  removeAll(): Promise<void>;
  registerActionType(id: string, actions: readonly DesktopAction[]): Promise<void>;
  /** The listener gets the `extra` of the notification on which the user acted. */
  onAction(listener: (extra: UnknownRecord | undefined) => void): Promise<unknown>;
}

/** Loaded on first use, so that the phone and the browser never load the shell's library. */
export async function loadDesktopNotificationService(): Promise<DesktopNotificationService> {
  const plugin = await import("@tauri-apps/plugin-notification");
  return {
    isPermissionGranted: plugin.isPermissionGranted,
    requestPermission: plugin.requestPermission,
    send: plugin.sendNotification,
    remove: (id) => plugin.removeActive([{ id }]),
    removeAll: plugin.removeAllActive,
    registerActionType: (id, actions) =>
      plugin.registerActionTypes([{ id, actions: [...actions] }]),
    onAction: (listener) => plugin.onAction(({ extra }) => listener(extra)),
  };
}
