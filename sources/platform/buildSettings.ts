/**
 * All build-time settings. The bundler substitutes each `process.env.…` expression below, so every
 * name must be written out in full. An empty string counts as unset.
 */
function text(value: string | undefined): string | null {
  const trimmed = value?.trim();
  return trimmed ? trimmed : null;
}

export const buildSettings = {
  /** "release" (the default), "stable" or "development". */
  productProfile: text(process.env.EXPO_PUBLIC_ZANVO_PRODUCT_PROFILE),

  /** The browser build sets it from package.json; the phone asks its installed package. */
  clientVersion: text(process.env.EXPO_PUBLIC_ZANVO_CLIENT_VERSION),

  browserServerUrl: text(process.env.EXPO_PUBLIC_ZANVO_BROWSER_SERVER_URL),
  zodaServerUrl: text(process.env.EXPO_PUBLIC_ZANVO_ZODA_SERVER_URL),
  serverUrl: text(process.env.EXPO_PUBLIC_ZANVO_SERVER_URL),

  signalingEndpoint:
    text(process.env.EXPO_PUBLIC_ZANVO_SIGNALING_ENDPOINT) ??
    "wss://signaling.zanvo.example/connect",
  stunServers: (
    text(process.env.EXPO_PUBLIC_ZANVO_STUN_SERVERS) ??
    "stun:stun1.zanvo.example:19302,stun:stun2.zanvo.example:19302"
  )
    .split(",")
    .map((server) => server.trim()),
  pairingRelayUrl:
    text(process.env.EXPO_PUBLIC_ZANVO_PAIRING_RELAY_URL) ?? "https://pairing.zanvo.example",

  /** The origin that serves the published mobile UI. */
  packagesOrigin:
    text(process.env.EXPO_PUBLIC_ZANVO_PACKAGES_ORIGIN) ?? "https://packages.zanvo.example",
  webFontService:
    text(process.env.EXPO_PUBLIC_ZANVO_WEB_FONT_SERVICE) ?? "https://fonts.zanvo.example",
  /** Serves OpenRouter's sign-in page and its key exchange. */
  openRouterOrigin:
    text(process.env.EXPO_PUBLIC_ZANVO_OPENROUTER_ORIGIN) ?? "https://openrouter.example",

  /** The outside services behind the two MCP presets. */
  githubMcpUrl:
    text(process.env.EXPO_PUBLIC_ZANVO_GITHUB_MCP_URL) ?? "https://api.githubcopilot.com/mcp/",
  gitlabOrigin: text(process.env.EXPO_PUBLIC_ZANVO_GITLAB_ORIGIN) ?? "https://gitlab.com",

  /** Milliseconds before a loading state shows; the controls have their own default. */
  loadingRevealDelay: text(process.env.EXPO_PUBLIC_ZANVO_LOADING_REVEAL_DELAY),

  /**
   * The package id of "Zanvo Android Service" in the store. Its development build appends ".dev".
   */
  companionPackage:
    text(process.env.EXPO_PUBLIC_ZANVO_COMPANION_PACKAGE) ?? "app.zanvo.androidservice",

  /** Offers to pair with a server on this computer without a second device. */
  devTestPairing: text(process.env.EXPO_PUBLIC_ZANVO_DEV_TEST_PAIRING) === "1",

  /** Makes the browser build run as the phone. */
  runAsPhone: process.env.EXPO_PUBLIC_ZANVO_RUN_AS_PHONE === "1",
} as const;
