/**
 * Holds the fixed description of the desktop product as plain data: which products each build
 * profile turns on, which artifacts an installation consists of, and how it is started. A profile
 * name selects one full set of product flags, and the product policy copies that set before use.
 * The directory artifacts are built by a small helper at the end, while the two binaries are
 * written out. Nothing here runs beyond building these objects once on load.
 */
export interface ProductAvailability {
  readonly zoda: boolean;
  readonly intelligence: boolean;
  readonly flow: boolean;
  readonly shift: boolean;
  readonly studio: boolean;
}

/**
 * Each name needs an entry under `availability.profiles`. The `satisfies` clause there makes the
 * compiler reject a profile that is added here without its flags.
 */
export type ProductProfile = "release" | "stable" | "development";

export interface ProductArtifact {
  readonly id: string;
  readonly displayName: string;
  readonly kind: "Binary" | "Directory";
  readonly baseName: string;
  /**
   * Both paths are set for directories and left out for the two binaries, so a reader has to
   * handle their absence.
   */
  readonly sourceRelativePath?: string;
  readonly targetRelativePath?: string;
  readonly alternateBaseNames?: readonly string[];
  readonly required: boolean;
}

/**
 * The release and development profiles share this one object, so changing a flag here changes
 * both. To let them differ, give one of them its own set, as stable has.
 */
const everyProduct: ProductAvailability = {
  zoda: true,
  intelligence: true,
  flow: true,
  shift: true,
  studio: true,
};

const artifacts: readonly ProductArtifact[] = [
  { id: "zanvo", displayName: "Zanvo", kind: "Binary", baseName: "zanvo", required: true },
  directory("assets", "Assets", "assets", "assets", false),
  directory("brand", "Product brand", "brand", "brand", true),
  directory(
    "bundled-providers",
    "First-party LLM provider extensions",
    "bundled",
    "bundled",
    false,
  ),
  directory(
    "scenario-preview",
    "Scenario preview controller",
    "scenario-preview",
    "packages/scenario-preview",
    false,
  ),
  directory("piece-runner", "App runner", "piece-runner", "packages/piece-runner", false),
  {
    id: "desktop",
    displayName: "Desktop App",
    kind: "Binary",
    baseName: "Zanvo Zoda",
    alternateBaseNames: ["zanvo-code"],
    required: true,
  },
];

/**
 * Describes the desktop product. The client reads only `availability`; the rest serves the
 * installer and launcher.
 */
export const PRODUCT_MANIFEST = {
  id: "zanvo-code",
  displayName: "Zanvo Zoda",
  version: "0.1.0-alpha",
  product: "zanvo-code",
  availability: {
    policyVersion: 1,
    defaultProfile: "release" as ProductProfile,
    profiles: {
      release: everyProduct,
      stable: { zoda: true, intelligence: false, flow: false, shift: false, studio: false },
      development: everyProduct,
    } satisfies Record<ProductProfile, ProductAvailability>,
  },
  runtime: {
    profile: "BundledLocal",
    serverUrl: "http://127.0.0.1:13040",
    serverPort: 13040,
    bundledLocalMode: true,
  },
  home: { parentDirectoryName: ".zanvo", relativeHomeDir: "zoda" },
  artifacts,
  postInstall: {
    initializeDatabase: false,
    startBundledStack: false,
    launchCellHost: true,
    launchDesktopApp: true,
    configureAutostart: true,
    createDesktopShortcut: true,
  },
  scripts: [
    "scripts/start-zanvo-zoda.ps1",
    "scripts/start-zanvo-zoda.sh",
    "scripts/stop-zanvo-zoda.ps1",
    "scripts/stop-zanvo-zoda.sh",
  ],
  launchEntryPoint: {
    applicationId: "app.zanvo-code",
    artifactId: "desktop",
    launchEntryPointId: "zanvo-zoda.desktop",
    handoffProtocol: "zanvocode",
  },
} as const;

/**
 * Derived from the constant, so the literal values become part of the type. Two places stay wider
 * on purpose of their declarations: the default profile is any `ProductProfile`, and the artifacts
 * are a plain readonly list.
 */
export type ProductManifest = typeof PRODUCT_MANIFEST;

/**
 * Uses one relative path for both source and target, so a directory keeps its place when
 * installed. For example, the piece runner has "packages/piece-runner" on both sides while its
 * base name is only "piece-runner".
 */
function directory(
  id: string,
  displayName: string,
  baseName: string,
  relativePath: string,
  required: boolean,
): ProductArtifact {
  return {
    id,
    displayName,
    kind: "Directory",
    baseName,
    sourceRelativePath: relativePath,
    targetRelativePath: relativePath,
    required,
  };
}
