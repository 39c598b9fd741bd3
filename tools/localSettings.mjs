/** The build settings under which a client talks to the local platform, and runs as the phone in a browser. */
export const LOCAL_PLATFORM_PORT = 13042;

export function localSettings(platform = `127.0.0.1:${LOCAL_PLATFORM_PORT}`) {
  return {
    EXPO_PUBLIC_ZANVO_RUN_AS_PHONE: "1",
    EXPO_PUBLIC_ZANVO_SIGNALING_ENDPOINT: `ws://${platform}/connect`,
    // Nothing answers there: it only keeps the fallback from asking a public server.
    EXPO_PUBLIC_ZANVO_STUN_SERVERS: `stun:${platform}`,
    EXPO_PUBLIC_ZANVO_PAIRING_RELAY_URL: `http://${platform}`,
    EXPO_PUBLIC_ZANVO_OPENROUTER_ORIGIN: `http://${platform}`,
    EXPO_PUBLIC_ZANVO_PACKAGES_ORIGIN: `http://${platform}`,
  };
}

/** The build settings under which the browser client keeps its accounts on the local platform. */
export function localBrowserSettings(platform = `127.0.0.1:${LOCAL_PLATFORM_PORT}`) {
  return {
    ...localSettings(platform),
    EXPO_PUBLIC_ZANVO_RUN_AS_PHONE: "",
    EXPO_PUBLIC_ZANVO_BROWSER_SERVER_URL: `http://${platform}`,
    EXPO_PUBLIC_ZANVO_WEB_FONT_SERVICE: `http://${platform}`,
  };
}
