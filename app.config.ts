import type { ExpoConfig } from "expo/config";
import packageJson from "./package.json" with { type: "json" };

const config: ExpoConfig = {
  name: "Zanvo",
  slug: "zanvo",
  scheme: "zanvocode",
  version: packageJson.version,
  runtimeVersion: packageJson.version,
  orientation: "default",
  userInterfaceStyle: "automatic",
  platforms: ["android", "web"],
  android: { package: "app.zanvo.code" },
  web: { output: "single", bundler: "metro" },
  extra: { zanvo: { mobileUpdatesChannel: "production" } },
};

export default config;
