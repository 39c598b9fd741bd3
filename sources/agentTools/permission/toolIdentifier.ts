import { asRecord } from "@zanvo/zoda/lib/records";

export interface AgentPermissionTool {
  readonly toolName?: string;
  readonly toolInput?: unknown;
}

/** How a session's allow-list names a tool: "Bash(<command>)" for a command, else the tool's name. */
export function getAgentPermissionToolIdentifier({
  toolName = "",
  toolInput,
}: AgentPermissionTool): string {
  const { command } = asRecord(toolInput);
  return toolName === "Bash" && typeof command === "string" && command
    ? `Bash(${command})`
    : toolName;
}

export function isAgentPermissionToolAllowed(
  tool: AgentPermissionTool,
  allowedTools?: readonly string[] | null,
): boolean {
  const identifier = getAgentPermissionToolIdentifier(tool);
  return allowedTools?.some((entry) => entry === tool.toolName || entry === identifier) ?? false;
}
