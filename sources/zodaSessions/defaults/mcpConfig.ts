/** The account's MCP defaults, and the server configuration that a session gets from them. */
import { createLog } from "@zanvo/zoda/lib/log";
import { asRecord, isFilledText, nullableString, parseJson, textOf } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { sessionPatchMetadata } from "@zanvo/zoda/sync/ops/sessionOps";

const log = createLog("zoda sessions");
/**
 * Both the default API URL and the preset's URL start from this root. gitlabLeasedPresetConfig
 * makes the same address of either, since it adds "/mcp" only where it is absent.
 */
const GITLAB_API_URL = `${buildSettings.gitlabOrigin}/api/v4`;

export const GITHUB_MCP_PRESET = {
  name: "github",
  title: "GitHub",
  subtitle: "Repos, PRs, issues, workflows, code search (~40 tools).",
  help: "Token needs repo, workflow, read:org scopes. Generate one at github.com/settings/tokens/new.",
  url: buildSettings.githubMcpUrl,
} as const;

export const GITLAB_MCP_PRESET = {
  name: "gitlab",
  title: "GitLab",
  subtitle: "Projects, issues, merge requests, pipelines, code search.",
  help: "For GitLab.com, keep the default URL. For self-managed GitLab, replace the host. Token needs api and read_user scopes.",
  url: `${GITLAB_API_URL}/mcp`,
} as const;

export const PLAYWRIGHT_MCP_PRESET = {
  name: "playwright",
  title: "Playwright",
  subtitle: "Drive a real browser - navigate, click, screenshot, assert.",
  help: "Runs locally with Zanvo's bundled runtime; Chromium is installed automatically on first use. No token needed.",
} as const;

type McpPresetName = "github" | "gitlab" | "playwright";

/** The tokens are never stored or sent: a server names an integration account instead. */
export interface McpDefaults {
  readonly externalToolsDisabled: boolean;
  /**
   * For GitHub and GitLab the flag alone adds no server; buildMcpSessionConfig also needs the
   * account id.
   */
  readonly enabled: Readonly<Record<McpPresetName, boolean>>;
  readonly githubToken: string;
  readonly githubIntegrationAccountId: string | null;
  readonly gitlabToken: string;
  readonly gitlabIntegrationAccountId: string | null;
  /**
   * Kept as entered, spaces and trailing slashes included; it is tidied only when the server's URL
   * is built.
   */
  readonly gitlabApiUrl: string;
}

export type McpServerConfig =
  | { readonly transport: "http"; readonly url: string; readonly credentialAccountId: string }
  | { readonly transport: "stdio"; readonly command: string; readonly args: readonly string[] };

export interface McpSessionConfig {
  readonly servers: Readonly<Partial<Record<McpPresetName, McpServerConfig>>>;
  readonly externalToolsDisabled: boolean;
}

/**
 * Yields a new object on each call. Passed unchanged to buildMcpSessionConfig, it gives a session
 * Playwright alone.
 */
export function defaultMcpDefaults(): McpDefaults {
  return {
    externalToolsDisabled: false,
    enabled: { github: false, gitlab: false, playwright: true },
    githubToken: "",
    githubIntegrationAccountId: null,
    gitlabToken: "",
    gitlabIntegrationAccountId: null,
    gitlabApiUrl: GITLAB_API_URL,
  };
}

/** Takes each field from the value when it is well formed, else from the fallback. */
export function normalizeMcpDefaults(value: unknown, fallback = defaultMcpDefaults()): McpDefaults {
  const fields = asRecord(value);
  const enabled = asRecord(fields.enabled);
  // Tests the type instead of truthiness, so a stored false stays false and a text such as "true"
  // gives way to the fallback.
  const flag = (stored: unknown, otherwise: boolean) =>
    typeof stored === "boolean" ? stored : otherwise;
  // Built field by field, so keys not named here are dropped from what was read.
  return {
    externalToolsDisabled: flag(fields.externalToolsDisabled, fallback.externalToolsDisabled),
    enabled: {
      github: flag(enabled.github, fallback.enabled.github),
      gitlab: flag(enabled.gitlab, fallback.enabled.gitlab),
      playwright: flag(enabled.playwright, fallback.enabled.playwright),
    },
    githubToken: nullableString(fields.githubToken) ?? fallback.githubToken,
    githubIntegrationAccountId:
      textOf(fields, "githubIntegrationAccountId") ?? fallback.githubIntegrationAccountId,
    gitlabToken: nullableString(fields.gitlabToken) ?? fallback.gitlabToken,
    gitlabIntegrationAccountId:
      textOf(fields, "gitlabIntegrationAccountId") ?? fallback.gitlabIntegrationAccountId,
    gitlabApiUrl: isFilledText(fields.gitlabApiUrl) ? fields.gitlabApiUrl : fallback.gitlabApiUrl,
  };
}

export function redactMcpSecrets(defaults: McpDefaults): McpDefaults {
  return { ...defaults, githubToken: "", gitlabToken: "" };
}

export function parseMcpDefaultsJson(
  json: string | null | undefined,
  fallback = defaultMcpDefaults(),
): McpDefaults {
  const value = parseJson(json ?? "");
  // JSON never parses to undefined, so undefined marks unreadable text and gives the fallback
  // whole. Readable text goes through normalization, where the fallback fills single fields.
  return value === undefined ? fallback : redactMcpSecrets(normalizeMcpDefaults(value, fallback));
}

export function stringifyMcpDefaults(defaults: McpDefaults): string {
  // Redaction comes last because normalizing carries tokens over. The written text still has both
  // token fields, each empty.
  return JSON.stringify(redactMcpSecrets(normalizeMcpDefaults(defaults)));
}

export function githubLeasedPresetConfig(credentialAccountId: string): McpServerConfig {
  return { transport: "http", url: GITHUB_MCP_PRESET.url, credentialAccountId };
}

export function gitlabLeasedPresetConfig(
  credentialAccountId: string,
  apiUrl?: string,
): McpServerConfig {
  // Trimming comes first, as a trailing space would hide the slashes. The || makes a blank URL
  // count as absent and take the preset's.
  const base = withoutTrailingSlashes(apiUrl?.trim() || GITLAB_MCP_PRESET.url);
  // With the slashes gone, "/api/v4//" ends as "/api/v4/mcp", and a URL already ending in "/mcp/"
  // doesn't get the segment twice.
  const url = base.endsWith("/mcp") ? base : `${base}/mcp`;
  return { transport: "http", url, credentialAccountId };
}

/**
 * The -y flag keeps npx from asking before an install, and the pinned version keeps a new release
 * from changing what sessions run.
 */
export function playwrightPresetConfig(): McpServerConfig {
  return {
    transport: "stdio",
    command: "npx",
    args: ["-y", "@playwright/mcp@0.0.79", "--headless"],
  };
}

/** Null when there is nothing to configure. */
export function buildMcpSessionConfig(defaults: McpDefaults): McpSessionConfig | null {
  const { enabled, externalToolsDisabled } = defaults;
  const { githubIntegrationAccountId: github, gitlabIntegrationAccountId: gitlab } = defaults;
  const servers: Partial<Record<McpPresetName, McpServerConfig>> = {};
  // The http configuration requires an account id, so an enabled GitHub or GitLab is left out
  // until one is set.
  if (enabled.github && github) servers.github = githubLeasedPresetConfig(github);
  if (enabled.gitlab && gitlab) {
    servers.gitlab = gitlabLeasedPresetConfig(gitlab, defaults.gitlabApiUrl);
  }
  if (enabled.playwright) servers.playwright = playwrightPresetConfig();
  // Disabling external tools counts as configuration by itself: the result then holds an empty
  // server map, where null would lose the setting.
  const isEmpty = Object.keys(servers).length === 0 && !externalToolsDisabled;
  return isEmpty ? null : { servers, externalToolsDisabled };
}

/** Never rejects: a session works without its MCP configuration in the metadata. */
export async function applyMcpDefaultsToSession(
  sessionId: string,
  mcp: McpSessionConfig,
): Promise<void> {
  try {
    await sessionPatchMetadata(sessionId, { zodaConfig: { mcp } });
  } catch (failure) {
    // The failure ends here, so a caller that awaits this can't tell whether the patch was saved.
    log.warn("Failed to seed MCP defaults for new code session", failure);
  }
}
