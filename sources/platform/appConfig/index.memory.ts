import type { AppConfig } from "./index";

export type { AppConfig };

/** Tests set the fields as they need them. */
export const appConfig: { -readonly [Field in keyof AppConfig]: AppConfig[Field] } = {
  runtimeVersion: "1.0.0",
  product: {},
  nativeVersion: null,
  isDevelopment: false,
};
