/** The public surface of the chat package. Modules inside the package import each other directly. */
export * from "@zanvo/zoda/agentTools/agentToolsIndex";
export * from "./composer/composerIndex";
export * from "./displayItems/buildDisplayItems";
export {
  AgentDisplayItemRenderer,
  type AgentDisplaySnapshot,
  type AgentMessageRenderArgs,
} from "./displayItems/displayItemRenderer";
export type * from "./displayItems/displayItemTypes";
export { isDisplayGroup, isTurnWork } from "./displayItems/displayItemTypes";
export * from "./displayItems/itemState";
export { isAgentOutput, turnWorkLeadMessage } from "./displayItems/itemTraits";
export type * from "./markdown/markdownTypes";
export { parseMarkdown, parseMarkdownBlock } from "./markdown/parseMarkdown";
export * from "./markdown/spans";
export * from "./messages/formatTokens";
export * from "./messages/index";
export * from "./messages/localTime";
export * from "./runtime/agentUiTheme";
export * from "./runtime/chatRuntime";
export type * from "./runtime/chatTypes";
export * from "./shared/agentDiff";
export * from "./shared/agentIcon";
export * from "./shared/findActiveWord";
export * from "./shared/multiTextInput";
export * from "./transcript/agentTranscript";
export * from "./transcript/jumpToLatestPill";
export { useAgentTranscriptReaderIntent } from "./transcript/readerIntent";
export * from "./transcript/scrollRules";
export * from "./transcript/sessionTranscript";
export * from "./transcript/transcriptFooter";
export {
  AgentDisclosureOwner,
  type AgentOpenedParts,
  useAgentDisclosure,
  useAgentOpenedParts,
  useAgentTranscriptIsFollowing,
} from "./transcript/transcriptReader";
export type { TranscriptScrollRequest } from "./transcript/transcriptScroller";
export * from "./transcript/typingIndicators";
