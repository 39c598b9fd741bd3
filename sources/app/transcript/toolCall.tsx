/** One tool call, as a question to the user, beside the permission that it needs, or by itself. */
import { renderAgentTool } from "@zanvo/zoda/agentChat";
import { stringifyJson } from "@zanvo/zoda/lib/records";
import { useExpired } from "@zanvo/zoda/lib/useExpired";
import type { StructuredQuestion } from "@zanvo/zoda/projection/turns/structuredQuestion";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { memo } from "react";
import { ToolRail } from "./calls/toolRail";
import { TOOL_VIEWS } from "./calls/toolViews";
import { GuardedCall } from "./requests/guardedCall";
import { questionOf } from "./requests/openRequests";
import { QuestionView } from "./requests/questionView";
import {
  awaitsPermission,
  requestedInput,
  shownCall,
  withLapsedRequest,
} from "./requests/requestedCall";

/**
 * Picks one of three bodies: a question first, then a call guarded by a permission, and otherwise
 * the plain tool view.
 */
export const ToolCall = memo(function ToolCall(props: { readonly tool: StoreToolCall }) {
  const hasLapsed = useExpired(props.tool.permission?.expiresAt);
  // Comes before everything that reads the permission, so the question, the mark and the body all
  // see the same lapsed state.
  const tool = hasLapsed ? withLapsedRequest(props.tool) : props.tool;
  const question = questionOf(tool);
  if (question) {
    return (
      <ToolRail status={QUESTION_MARKS[question.state]}>
        <QuestionView key={questionKey(question)} question={question} />
      </ToolRail>
    );
  }
  const { permission, state } = tool;
  const isDenied = permission?.status === "denied";
  // A refused call that ended in an error is marked "denied"; a refused one that reads "completed"
  // keeps that mark.
  const mark = isDenied && state === "error" ? "denied" : state;
  // A pending permission overrides the call's own state. Once denied, the call leaves GuardedCall
  // for the ordinary view; with any other status it stays there.
  return (
    <ToolRail status={awaitsPermission(tool) ? "waiting" : mark}>
      {permission && !isDenied ? (
        <GuardedCall key={requestKey(tool)} tool={shownCall(tool)} permission={permission} />
      ) : (
        renderAgentTool({ tool }, TOOL_VIEWS)
      )}
    </ToolRail>
  );
});

/**
 * Both cancelled and stale questions show as stopped, since neither can still be answered.
 */
const QUESTION_MARKS = {
  pending: "asking",
  answered: "completed",
  cancelled: "stopped",
  stale: "stopped",
};

/** A question that changes under its id is another one. */
function questionKey({ requestId, header, question, choices }: StructuredQuestion): string {
  // As a React key, a changed text or choice remounts the view, so a half-made answer cannot carry
  // over to a different question.
  return JSON.stringify([requestId, header, question, choices]);
}

/** A request that changes under its id is another one, too. */
function requestKey(tool: StoreToolCall): string {
  // Includes the requested input as JSON, so the same id with another command gives a new key and
  // a fresh GuardedCall.
  return [tool.permission?.id, tool.name, stringifyJson(requestedInput(tool))].join();
}
