/** The phone's notification service, as far as this client uses it. */
import type { UnknownRecord } from "@zanvo/zoda/lib/records";

export interface NotificationPermission {
  readonly granted: boolean;
  /** "granted", "denied" or "undetermined". */
  readonly status?: string;
  readonly canAskAgain?: boolean;
}

export interface ChannelSettings {
  readonly name: string;
  readonly description?: string;
  /** An Android level in lower case. An unknown one counts as "default". */
  readonly importance?: string;
  /** Absent: the system's sound. Null: none. */
  readonly sound?: string | null;
  readonly vibrationPattern?: readonly number[];
  readonly enableLights?: boolean;
  readonly bypassDnd?: boolean;
  readonly showBadge?: boolean;
  readonly lockScreenVisibility?: "public" | "private" | "secret";
}

export interface CategoryButton {
  readonly identifier: string;
  readonly buttonTitle: string;
  readonly textInput?: { readonly submitButtonTitle: string; readonly placeholder: string };
  readonly options: { readonly isDestructive?: boolean; readonly opensAppToForeground: boolean };
}

export interface NotificationContent {
  readonly title: string;
  readonly subtitle?: string;
  readonly body?: string;
  readonly data: UnknownRecord;
  /** True: the default sound. A string names one. */
  readonly sound: boolean | string;
  readonly categoryIdentifier?: string;
  readonly threadIdentifier?: string;
  readonly interruptionLevel?: string;
  readonly priority: "low" | "default" | "max";
  readonly badge?: number;
  readonly sticky?: boolean;
  readonly autoDismiss?: boolean;
  readonly vibrate?: readonly number[];
}

/** A notification that arrives while the app runs, from this client or by push. */
export interface ArrivingContent {
  readonly sound?: unknown;
  readonly data?: UnknownRecord;
}

export interface ForegroundBehavior {
  readonly shouldShowBanner: boolean;
  readonly shouldShowList: boolean;
  readonly shouldSetBadge: boolean;
  readonly shouldPlaySound: boolean;
}

export interface NotificationTap {
  readonly identifier: string;
  readonly actionIdentifier: string;
  readonly data?: UnknownRecord;
}

export interface NotificationService {
  getPermission(): Promise<NotificationPermission>;
  requestPermission(): Promise<NotificationPermission>;
  setForegroundHandler(handler: (content: ArrivingContent) => ForegroundBehavior): void;
  setChannel(id: string, settings: ChannelSettings): Promise<unknown>;
  /** Buttons belong to the category, so this also changes those of its other notifications. */
  setCategory(id: string, buttons: readonly CategoryButton[]): Promise<unknown>;
  /** Replaces a notification that is shown under the same identifier. */
  present(identifier: string, content: NotificationContent, channelId: string): Promise<unknown>;
  dismiss(identifier: string): Promise<unknown>;
  dismissAll(): Promise<unknown>;
  cancelScheduled(identifier: string): Promise<unknown>;
  onTap(listener: (tap: NotificationTap) => void): void;
  /** The tap that launched the app. */
  launchTap(): Promise<NotificationTap | null>;
  pushToken(): Promise<unknown>;
}
