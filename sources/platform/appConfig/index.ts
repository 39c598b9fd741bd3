import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import * as Application from "expo-application";
import Constants from "expo-constants";
import { buildSettings } from "../buildSettings";

/** The configuration of this app build. */
export interface AppConfig {
  readonly runtimeVersion: unknown;
  /** The product's own values in the app configuration. */
  readonly product: UnknownRecord;
  /** The version of the installed package; null in a browser. */
  readonly nativeVersion: string | null;
  /** False for the browser build running as the phone, which could not load updates otherwise. */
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
