/*
 * Shows whole conversations in the real transcript view, backed by test chats instead of a server.
 * The sample messages and a partial chat state go through one helper, which builds a separate
 * runtime for each state, so the samples cannot affect each other.
 */
import { createTestChat, type TestChatState } from "@zanvo/zoda/agentChat/testing/testChat";
import { TranscriptView } from "@zanvo/zoda/app/transcript/transcriptView";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, press } from "../family";
import { AWAITING_PERMISSION, FINISHED_TURN, LIVE_WORK, NOTICES } from "./chatSamples";

/**
 * Both answers resolve without changing the chat, so a pending request stays pending.
 */
const permissions = { approvePermission: async () => {}, denyPermission: async () => {} };
const fork = { isBusy: false, limit: Number.POSITIVE_INFINITY, pendingSeq: null, start: press };
const busy = { thinking: true, turnInFlight: true };

function transcript(height: number, state: Partial<TestChatState>): ReactElement {
  // The given state is spread last. A state with its own settings would replace this whole object,
  // including the thinking display.
  const runtime = createTestChat({ settings: { zodaThinkingDisplay: "titles" }, ...state });
  return (
    <View style={{ height }}>
      <TranscriptView runtime={runtime} sessionId="sample" permissions={permissions} fork={fork} />
    </View>
  );
}

/**
 * The streamed text stops inside an open code span, as a partial answer can.
 */
export const chatTranscripts: ControlFamily = {
  title: "Chat transcript",
  width: 600,
  states: {
    "A finished turn": transcript(900, { messages: FINISHED_TURN }),
    "Awaiting permission": transcript(560, {
      messages: AWAITING_PERMISSION,
      session: { turnInFlight: true },
    }),
    Working: transcript(320, { messages: LIVE_WORK, session: busy }),
    Streaming: transcript(220, {
      messages: LIVE_WORK.slice(0, 1),
      session: busy,
      streaming: { text: "All **12 tests** pass. Next I will look at `client" },
    }),
    "Notices, driven from a terminal": transcript(280, {
      messages: NOTICES,
      session: { agentState: { controlledByUser: true } },
    }),
  },
};
