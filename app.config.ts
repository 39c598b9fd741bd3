import { mkdir, writeFile } from "node:fs/promises";
import type { ExpoConfig } from "expo/config";
import { AndroidConfig, withAndroidManifest, withDangerousMod } from "expo/config-plugins";
import packageJson from "./package.json" with { type: "json" };

/** Path of the PEM certificate that signs mobile UIs. A build without it loads no updates. */
const certificate = process.env.ZANVO_MOBILE_UI_CERTIFICATE;

const config: ExpoConfig = {
  name: "Zanvo",
  slug: "zanvo",
  scheme: "zanvocode",
  version: packageJson.version,
  runtimeVersion: packageJson.version,
  orientation: "default",
  // The phone's client is always dark. expo-system-ui makes Android's dialogs and bars match it.
  userInterfaceStyle: "dark",
  platforms: ["android", "web"],
  android: {
    package: "app.zanvo.code",
    // Besides encrypted items, storage holds the update endpoint's token and cached code that is
    // not verified again at launch.
    allowBackup: false,
    // Expo's template requests this permission (to overlay other apps); we do not need it.
    blockedPermissions: ["android.permission.SYSTEM_ALERT_WINDOW"],
  },
  web: { output: "single", bundler: "metro", favicon: "./sources/assets/images/zanvo-mark.png" },
  plugins: [
    ["expo-camera", { recordAudioAndroid: false }],
    // Device-to-device transfer ignores `allowBackup`; this plugin adds the rules that it obeys.
    "expo-secure-store",
    // A mobile UI update brings no native code, so the app itself must contain this.
    "expo-notifications",
  ],
  extra: {
    zanvo: {
      mobileUpdatesChannel: "production",
      productReleaseVersion: process.env.ZANVO_RELEASE_VERSION ?? packageJson.version,
    },
  },
  updates: certificate
    ? {
        url: "http://127.0.0.1:13041/v3/mobile-updates",
        checkAutomatically: "NEVER",
        // Also the update engine's response timeout, which is otherwise only ten seconds.
        fallbackToCacheTimeout: 300_000,
        codeSigningCertificate: certificate,
        codeSigningMetadata: { keyid: "main", alg: "rsa-v1_5-sha256" },
        // At run time, JavaScript may set only the headers that the build declares here.
        requestHeaders: { "expo-channel-name": "production", "x-zanvo-mobile-bridge-token": "" },
      }
    : { enabled: false },
};

/**
 * Allows plain HTTP, which Android blocks by default, for the phone's own loopback servers. A debug
 * build allows it everywhere, because it loads its bundle from the developer's computer.
 */
function withLoopbackHttp(base: ExpoConfig): ExpoConfig {
  const declared = withAndroidManifest(base, (mod) => {
    const application = AndroidConfig.Manifest.getMainApplicationOrThrow(mod.modResults);
    application.$["android:networkSecurityConfig"] = "@xml/loopback_http";
    return mod;
  });
  const allowed = {
    main: `<domain-config cleartextTrafficPermitted="true"><domain>127.0.0.1</domain></domain-config>`,
    debug: `<base-config cleartextTrafficPermitted="true" />`,
  };
  return withDangerousMod(declared, [
    "android",
    async (mod) => {
      for (const [variant, rule] of Object.entries(allowed)) {
        const folder = `${mod.modRequest.platformProjectRoot}/app/src/${variant}/res/xml`;
        await mkdir(folder, { recursive: true });
        await writeFile(
          `${folder}/loopback_http.xml`,
          `<network-security-config>${rule}</network-security-config>\n`,
        );
      }
      return mod;
    },
  ]);
}

export default withLoopbackHttp(config);
