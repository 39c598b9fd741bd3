/*
 * Pins down the two decision functions of the send rules with tables of facts. A row names only
 * the facts that matter to it; those left out count as false.
 */
import { expect, test } from "vitest";
import { getAgentInputEnterAction, getAgentInputSendState } from "./sendRules";

const working = { showAbortButton: true, hasAbortAction: true };

// With attachments alone and a stop on offer both results are true: there is something to send,
// but no text that would end stop mode.
test.each([
  [{ value: " \n" }, false, false],
  [{ value: "", hasMicAction: true }, true, false],
  [{ value: " ", ...working }, false, true],
  [{ value: "", hasSelectedFlags: true, ...working }, true, false],
  [{ value: "", hasAttachments: true, ...working }, true, true],
  [{ value: "text", ...working }, true, false],
  [{ value: "text", blockSend: true, ...working }, false, true],
  [{ value: "", isMicActive: true, blockSend: true, ...working }, true, false],
  [{ value: "", isMicActive: true, isSendDisabled: true }, false, false],
  [{ value: "", isSending: true, hasMicAction: true, ...working }, false, false],
])("the button for %j", (facts, canPressSendButton, isStopMode) => {
  expect(getAgentInputSendState(facts)).toMatchObject({ canPressSendButton, isStopMode });
});

// Rows that set several facts at once fix the precedence: emptiness, then the block, then the
// disabled state.
test.each([
  [{ isBlocked: true }, "none"],
  [{ hasEmptyEnterHandler: true, isBlocked: true }, "empty"],
  [{ hasText: true, isBlocked: true, isSendDisabled: true }, "blocked"],
  [{ hasAttachments: true, isSendDisabled: true }, "consume"],
  [{ hasSelectedFlags: true }, "send"],
])("Enter with %j", (facts, action) => {
  expect(getAgentInputEnterAction(facts)).toBe(action);
});
