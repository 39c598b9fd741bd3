/** The message parts that hosts compose their rows from. */
export { isToolCallMessage } from "../displayItems/displayItemTypes";
export {
  groupAllToolBursts,
  groupConsecutiveTools,
  groupReasoningSteps,
  groupToolSteps,
} from "../displayItems/grouping";
export { groupTurnWork } from "../displayItems/turnWork";
export * from "./actionSurface";
export {
  getAgentZodaBrandColor,
  getAgentZodaBrandFamily,
  getAgentZodaBrandLabel,
  getAgentZodaRoleMeta,
  getDefaultAgentZodaRoleMeta,
  isAgentZodaKnownBrandFamily,
  normalizeAgentZodaAgentId,
  splitAgentCliProxyModelId,
} from "./agentRoles";
export * from "./footerParts";
export * from "./messageBody";
export * from "./messageFrame";
export * from "./messageFrameStyles";
export * from "./messageRow";
export * from "./providerEmblem";
export * from "./timelinePieces";
