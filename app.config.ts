import { mkdir, writeFile } from "node:fs/promises";
import type { ExpoConfig } from "expo/config";
import { AndroidConfig, withAndroidManifest, withDangerousMod } from "expo/config-plugins";
import packageJson from "./package.json" with { type: "json" };

/** The PEM file of the certificate under which mobile UIs are signed. A build without it loads none. */
const certificate = process.env.ZANVO_MOBILE_UI_CERTIFICATE;

const config: ExpoConfig = {
  name: "Zanvo",
  slug: "zanvo",
  scheme: "zanvocode",
  version: packageJson.version,
  runtimeVersion: packageJson.version,
  orientation: "default",
  userInterfaceStyle: "automatic",
  platforms: ["android", "web"],
  android: {
    package: "app.zanvo.code",
    // Beside sealed items the storage holds the update endpoint's token, and code that runs unchecked.
    allowBackup: false,
    // The bundler's template asks for it, to draw over other apps.
    blockedPermissions: ["android.permission.SYSTEM_ALERT_WINDOW"],
  },
  web: { output: "single", bundler: "metro", favicon: "./sources/assets/images/zanvo-mark.png" },
  plugins: [
    ["expo-camera", { recordAudioAndroid: false }],
    // A transfer to another phone heeds no `allowBackup`, only the rules that this adds.
    "expo-secure-store",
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
        // The engine waits as long for an answer; by itself it gives up after ten seconds.
        fallbackToCacheTimeout: 300_000,
        codeSigningCertificate: certificate,
        codeSigningMetadata: { keyid: "main", alg: "rsa-v1_5-sha256" },
        // The script may set only headers that the build declares.
        requestHeaders: { "expo-channel-name": "production", "x-zanvo-mobile-bridge-token": "" },
      }
    : { enabled: false },
};

/**
 * Android refuses plain HTTP, on which the phone's own loopback servers answer. A debug build also
 * loads its script from the computer next to it.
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
