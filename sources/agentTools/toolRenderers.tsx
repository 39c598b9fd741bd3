/** Picks the host's view for a tool call by the tool's name. */
import type { AgentChatMessage, AgentChatMetadata } from "@zanvo/zoda/agentChat/runtime/chatTypes";
import { lookUp } from "@zanvo/zoda/lib/records";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import type { ComponentType, ReactNode } from "react";

export interface AgentToolViewProps {
  readonly tool: StoreToolCall;
  readonly metadata?: AgentChatMetadata | null;
  readonly messages?: readonly AgentChatMessage[];
  readonly sessionId?: string;
  /** The id of the message that carries the call. */
  readonly messageId?: string;
  readonly hideStatusIcon?: boolean;
  readonly leadingStatusDot?: string | null;
}

export type AgentToolRenderer = (props: AgentToolViewProps) => ReactNode;

export type AgentToolMatcher = string | RegExp | ((toolName: string) => boolean);

export interface AgentToolRendererOptions {
  /** By exact tool name; wins over the matchers. */
  readonly registry?: Readonly<Record<string, AgentToolRenderer>>;
  /**
   * Tried in array order, and the first match wins; put narrow matchers before broad ones.
   */
  readonly matchers?: readonly {
    readonly match: AgentToolMatcher;
    readonly render: AgentToolRenderer;
  }[];
  readonly fallback?: AgentToolRenderer;
}

const INLINE_TOOLS = new Set([
  "Bash",
  "CodexBash",
  "CodexPatch",
  "CodexDiff",
  "GeminiPatch",
  "GeminiDiff",
  "Edit",
  "MultiEdit",
  "edit",
  "execute",
  "znv_read",
  "znv_patch",
  "znv_edit",
]);

/**
 * One shared array, so that a view without messages gets the same reference on each render. A new
 * `[]` each time would count as a changed prop for a memoized view.
 */
const NO_MESSAGES: readonly AgentChatMessage[] = [];

/**
 * Exact and case-sensitive, which is why both "Edit" and "edit" are listed. It does not depend on
 * whether a renderer is registered.
 */
export function shouldRenderAgentToolInline(toolName: string): boolean {
  return INLINE_TOOLS.has(toolName);
}

export function matchesAgentTool(toolName: string, matcher: AgentToolMatcher): boolean {
  if (typeof matcher === "string") return matcher === toolName;
  if (typeof matcher === "function") return matcher(toolName);
  // A global expression would go on from the position of its last match.
  matcher.lastIndex = 0;
  return matcher.test(toolName);
}

/** The fallback is not consulted here. */
export function resolveAgentToolRenderer(
  toolName: string,
  { registry = {}, matchers = [] }: AgentToolRendererOptions = {},
): AgentToolRenderer | null {
  return (
    lookUp(registry, toolName) ??
    matchers.find(({ match }) => matchesAgentTool(toolName, match))?.render ??
    null
  );
}

/**
 * The renderer is called as a plain function, so any hooks in it would run as the caller's own.
 * Wrap a component that uses hooks with `adaptAgentToolViewComponent`. Without a match or a
 * fallback the result is null.
 */
export function renderAgentTool(
  props: AgentToolViewProps,
  options: AgentToolRendererOptions = {},
): ReactNode {
  const render = resolveAgentToolRenderer(props.tool.name, options) ?? options.fallback;
  return render ? render(props) : null;
}

/**
 * Gives the view its own element, and with it its own state. The two defaults follow the spread,
 * so the view receives null metadata and an empty list instead of undefined. The element's type is
 * `ToolView` itself, so adapting the same component again does not remount it.
 */
export function adaptAgentToolViewComponent(
  ToolView: ComponentType<AgentToolViewProps>,
): AgentToolRenderer {
  return (props) => (
    <ToolView
      {...props}
      metadata={props.metadata ?? null}
      messages={props.messages ?? NO_MESSAGES}
    />
  );
}
