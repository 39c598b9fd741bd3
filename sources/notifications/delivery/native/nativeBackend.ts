import type { ZanvoNotificationRequest } from "../notificationRequest";

export interface NativeDeliveryResult {
  readonly delivered: boolean;
  /** Why it was not delivered. */
  readonly reason?: string;
}

export interface NativeNotificationPermissionState {
  readonly status: "granted" | "denied" | "prompt" | "unavailable";
  /** Asking can still show the system's prompt. */
  readonly canRequest: boolean;
}

/** One operating system's way to show notifications. Every operation may reject. */
export interface NativeBackend {
  /** Leads the reasons of failed deliveries. */
  readonly name: string;
  configure(): Promise<void>;
  permissionState(): Promise<NativeNotificationPermissionState>;
  requestPermission(): Promise<unknown>;
  present(request: ZanvoNotificationRequest): Promise<NativeDeliveryResult>;
  dismiss(request: ZanvoNotificationRequest): Promise<unknown>;
  dismissAll(): Promise<unknown>;
}
