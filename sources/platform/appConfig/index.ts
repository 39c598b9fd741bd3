import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import * as Application from "expo-application";
import Constants from "expo-constants";
import { buildSettings } from "../buildSettings";

/** What the app's build says of itself. */
export interface AppConfig {
  readonly runtimeVersion: unknown;
  /** The values that the configuration keeps for this product. */
  readonly product: UnknownRecord;
  /** The version of the installed package; null in a browser. */
  readonly nativeVersion: string | null;
  /** The browser build that runs as the phone counts as a released one, or it could load no update. */
  readonly isDevelopment: boolean;
}

const config = Constants.expoConfig;
const product = config?.extra?.zanvo;

export const appConfig: AppConfig = {
  runtimeVersion: config?.runtimeVersion,
  product: isRecord(product) ? product : {},
  nativeVersion:
    Application.nativeApplicationVersion ??
    (buildSettings.runAsPhone ? (config?.version ?? null) : null),
  isDevelopment: __DEV__ && !buildSettings.runAsPhone,
};
