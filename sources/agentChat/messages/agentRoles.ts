/** Turns an agent id into the name, avatar id and colour that a message header shows. */
import { isSubagent, ROOT_AGENT } from "@zanvo/zoda/projection/messages/subagents";

/**
 * The avatar id joins the prefix and the role with underscores kept, so "agent_data_analyst" gives
 * "zanvo-code-data_analyst".
 */
export interface AgentZodaRoleMeta {
  readonly name: string;
  readonly avatarId: string;
  readonly color: string;
}

export interface AgentZodaBrand {
  readonly label?: string | null;
  readonly accentColor?: string | null;
}

type OptionalText = string | null | undefined;
/**
 * The tuple type demands at least one colour, which is what lets paletteEntry fall back to the
 * first entry and still return a string.
 */
type Palette = readonly [string, ...string[]];

const AVATAR_PREFIX = "zanvo-code-";
const ROLE_PALETTE: Palette = ["#86DEB9", "#F5C97D", "#F49AC2", "#7FD4D4", "#E8B888", "#B9E37D"];
const NEUTRAL_PALETTE: Palette = [
  "#A1A1AA",
  "#8B8B8B",
  "#B0B0B0",
  "#747474",
  "#C1C1C1",
  "#929292",
  "#5F5F5F",
  "#D0D0D0",
];

/** The meta of a sub-agent; null for the root agent. */
export function getAgentZodaRoleMeta(agentId: OptionalText): AgentZodaRoleMeta | null {
  // Everything below relies on this check having narrowed the id to a string, since roleOf takes
  // no null.
  if (!isSubagent(agentId)) return null;
  const role = roleOf(agentId);
  // The whole role must match, so "coder_12" is numbered, while "coder" or "coder_x" falls through
  // to the general case.
  const coder = /^coder_(\d+)$/.exec(role)?.[1];
  if (coder !== undefined) {
    return {
      name: `Coder ${coder}`,
      avatarId: `${AVATAR_PREFIX}coder-${coder}`,
      color: paletteEntry(ROLE_PALETTE, Number(coder) - 1),
    };
  }
  return { name: titleCase(role), avatarId: AVATAR_PREFIX + role, color: roleColor(role) };
}

/** The meta of any agent, the root agent included, in neutral colours. */
export function getDefaultAgentZodaRoleMeta(
  agentId: OptionalText,
  brand?: AgentZodaBrand | null,
): AgentZodaRoleMeta {
  const role = roleOrRoot(agentId);
  const avatarId = normalizeAgentZodaAgentId(agentId);
  // The hash runs over the avatar id, not the raw id, so ids that share an avatar also share a
  // colour.
  const neutral = hashedEntry(NEUTRAL_PALETTE, avatarId);
  if (role !== "root") return { name: titleCase(role), avatarId, color: neutral };
  // A blank label counts as absent and gives "Assistant". The accent colour is passed on as it is,
  // so "red" stays "red".
  return {
    name: brand?.label?.trim() || "Assistant",
    avatarId,
    color: brand?.accentColor || neutral,
  };
}

/** The avatar id of an agent. */
export function normalizeAgentZodaAgentId(agentId: OptionalText): string {
  return AVATAR_PREFIX + roleOrRoot(agentId).replace(/[^\w-]/g, "-");
}

export function getAgentZodaBrandFamily(family: OptionalText): string | null {
  return family?.trim() || null;
}

export function isAgentZodaKnownBrandFamily(family: OptionalText): boolean {
  return getAgentZodaBrandFamily(family) !== null;
}

export function getAgentZodaBrandColor(_family: OptionalText, color?: OptionalText): string | null {
  return isSixDigitHexColor(color) ? color : null;
}

export function getAgentZodaBrandLabel(_family: OptionalText, label?: OptionalText): string | null {
  return label?.trim() || null;
}

export function splitAgentCliProxyModelId(modelId: OptionalText): {
  readonly family: null;
  readonly model: string | null;
} {
  // The id is not split at a slash: "a/b" comes back whole as the model.
  return { family: null, model: modelId?.trim() || null };
}

export function isSixDigitHexColor(color: OptionalText): color is string {
  return typeof color === "string" && /^#[\da-f]{6}$/i.test(color);
}

function roleOf(agentId: string): string {
  // The suffix needs an underscore and at least 16 hex digits at the end; one with 15 stays part
  // of the role.
  return agentId.replace(/^agent_/, "").replace(/_[\da-f]{16,}$/i, "");
}

function roleOrRoot(agentId: OptionalText): string {
  return roleOf(agentId?.trim() || ROOT_AGENT);
}

function roleColor(role: string): string {
  if (role === "manager") return "#7DB7FF";
  if (role === "reviewer") return "#C5A8F4";
  return hashedEntry(ROLE_PALETTE, role);
}

function titleCase(role: string): string {
  // Underscores must go first: they count as word characters, so "data_analyst" would otherwise
  // become "Data_analyst".
  return role.replaceAll("_", " ").replace(/\b[a-z]/g, (letter) => letter.toUpperCase());
}

function paletteEntry(palette: Palette, index: number): string {
  // The remainder may be negative, which at() counts from the end: "coder_0" gives index -1 and
  // the last colour, while "coder_12" gives 11 % 6 = 5, the same one.
  return palette.at(index % palette.length) ?? palette[0];
}

function hashedEntry(palette: Palette, text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index += 1) {
    // Math.imul and the "| 0" keep the hash a signed 32-bit integer. For "ab" it is 97 * 31 + 98 =
    // 3105, which picks entry 3 of six.
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  }
  return paletteEntry(palette, Math.abs(hash));
}
