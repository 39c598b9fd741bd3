/** The provider catalog of the local platform: its own scripted provider, and OpenRouter. */
import { type ArtworkFile, pngDisc, svgFile } from "./artwork";

/**
 * Both snapshotFamily and provider put this before a family's local id, so "local" becomes
 * "builtin.llm/local" on each side. A provider finds its family only while the two strings are
 * built alike.
 */
const PACKAGE_ID = "builtin.llm";
const ENVIRONMENTS = [
  "zoda-web-server",
  "tauri-windows",
  "tauri-macos",
  "tauri-linux",
  "android-companion",
  "android-paired",
];

export interface FamilyArtwork {
  readonly localId: string;
  readonly label: string;
  readonly accentColor: string;
  readonly svg: ArtworkFile;
  readonly png: ArtworkFile;
}

/**
 * Built while the module loads. plainFamily can be called here, above its definition, because
 * function declarations are hoisted; as a const arrow function it would throw.
 */
const FAMILIES = [
  plainFamily("local", "Local platform", "#7C5CFF", "M12 3l9 8h-3v9h-4v-6h-4v6H6v-9H3z"),
  plainFamily("openrouter", "OpenRouter", "#2BA6CB", "M3 10h10V5l8 7-8 7v-5H3z"),
];

/**
 * Two files for each family, four in all. The asset route looks a file up in this list by its
 * digest, so artwork that is left out here gets a 404.
 */
export const ARTWORK_FILES = FAMILIES.flatMap(({ svg, png }) => [svg, png]);

const KEY_METHOD = {
  id: "api-key",
  label: "API key",
  kind: "credential",
  flow: "manual-entry",
  protocol: "api-key",
  transports: ["credential-form"],
  supportedEnvironments: ENVIRONMENTS,
  requiredCapabilities: ["provider.credentials.write"],
  credentialBindings: ["apiKey"],
};

/**
 * The "host-managed" transport is what the connect route tests for before it runs a sign-in. The
 * method binds no credential, since the client never holds a key for it.
 */
const SERVER_MANAGED_METHOD = {
  id: "account",
  label: "Sign in with an account",
  kind: "oauth",
  flow: "system-browser-authorization",
  protocol: "provider.managed-cliproxy-oauth",
  transports: ["host-managed"],
  supportedEnvironments: ENVIRONMENTS,
  requiredCapabilities: [],
  credentialBindings: [],
};

/**
 * Ends in an API key like manual entry does, hence the same binding. Without "host-managed" among
 * its transports, the connect route refuses it with a 400.
 */
const POPUP_METHOD = {
  id: "openrouter-account",
  label: "Sign in with OpenRouter",
  kind: "oauth",
  flow: "browser-authorization",
  protocol: "provider.openrouter-pkce-key-exchange",
  transports: ["browser-popup"],
  supportedEnvironments: ["zoda-web-server"],
  requiredCapabilities: ["provider.oauth.pkce"],
  credentialBindings: ["apiKey"],
};

/**
 * Built once and shared: the providers route returns this same object for each request, and
 * findMethod searches it to check provider and method ids.
 */
export const PROVIDER_CATALOG = {
  families: FAMILIES.map(snapshotFamily),
  providers: [
    provider("local", "local", "Local platform", [KEY_METHOD, SERVER_MANAGED_METHOD]),
    provider("openrouter-api-key", "openrouter", "OpenRouter", [KEY_METHOD, POPUP_METHOD]),
  ],
  executionHosts: [
    { environmentId: "zoda-web-server", target: "server", capabilities: ["llm.execution.server"] },
  ],
  diagnostics: [],
};

/** A family as the catalog lists it, with the addresses of its artwork. */
export function snapshotFamily({ localId, label, accentColor, svg, png }: FamilyArtwork) {
  // The URL holds the bare hash, while digest carries the "sha256:" prefix. The asset route
  // compares the bare form, so the two must not be swapped.
  const asset = (name: string, { mediaType, sha256 }: ArtworkFile) => ({
    path: `provider-branding/${localId}/${name}`,
    mediaType,
    digest: `sha256:${sha256}`,
    url: `/v1/llm/provider-family-assets/${sha256}`,
  });
  return {
    extensionId: PACKAGE_ID,
    id: `${PACKAGE_ID}/${localId}`,
    label,
    branding: {
      monochromeSvg: asset("monochrome.svg", svg),
      colorPng: asset("color.png", png),
      accentColor,
    },
  };
}

function plainFamily(
  localId: string,
  label: string,
  accentColor: string,
  outline: string,
): FamilyArtwork {
  // The outline is drawn on a 24 by 24 grid. currentColor keeps the accent colour out of the SVG;
  // only the PNG is painted with it.
  const markup = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path fill="currentColor" d="${outline}"/></svg>`;
  return { localId, label, accentColor, svg: svgFile(markup), png: pngDisc(accentColor) };
}

/**
 * The familyLocalId has to be the localId of an entry in FAMILIES. Nothing checks this, and
 * another value would give a familyId that the catalog does not list.
 */
function provider(
  id: string,
  familyLocalId: string,
  label: string,
  authMethods: readonly { id: string; transports: string[] }[],
) {
  return {
    extensionId: PACKAGE_ID,
    id,
    familyId: `${PACKAGE_ID}/${familyLocalId}`,
    label,
    contractId: "llm.provider@1",
    implementationId: "scripted",
    credentialFields: [{ id: "apiKey", label: "API key", secret: true }],
    authMethods,
    execution: {
      target: "server",
      supportedEnvironments: ["zoda-web-server"],
      requiredCapabilities: ["llm.execution.server"],
    },
  };
}
