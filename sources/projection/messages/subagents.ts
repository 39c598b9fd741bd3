/** The id of a session's own agent, which sends its sub-agents to work. */
export const ROOT_AGENT = "agent_root";

export function isSubagent(agent: string | null | undefined): agent is string {
  return Boolean(agent) && agent !== ROOT_AGENT;
}
