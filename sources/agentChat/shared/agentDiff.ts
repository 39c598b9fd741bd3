/** The diff pieces that the chat offers to hosts. */
export { AgentDiffContainer } from "./diffContainer";
export { calculateUnifiedDiff } from "./unifiedDiff";
