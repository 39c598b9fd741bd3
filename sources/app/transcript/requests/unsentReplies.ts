/**
 * What the user has begun to write about a session's requests. The window keeps it, since a request's row
 * leaves the page when the reader scrolls far away or looks at another session. The tab's session storage
 * has a copy, for a reload.
 */
import type { AgentChatMessage, AgentChatRuntime } from "@zanvo/zoda/agentChat";
import type { AgentUnsentText } from "@zanvo/zoda/agentTools/permission/permissionTypes";
import { draftScopeName, UNSENT_REPLIES_KEY_PREFIX } from "@zanvo/zoda/drafts/draftStorage";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { useOptionalZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { parseJson, textOf } from "@zanvo/zoda/lib/records";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import { recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { useEffect, useMemo } from "react";
import { TextInput } from "react-native";
import * as v from "valibot";
import { useComposerInput } from "../../composer/composerInput";
import { sessionDraft } from "../../composer/openDraft";
import { useTranscriptContext } from "../transcriptContext";
import { isOpenRequest, questionOf, subscriptionOf } from "./openRequests";

const repliesSchema = v.array(v.tuple([v.string(), v.string()]));

/** The replies of one session, by the ids of their requests. */
class UnsentReplies {
  private readonly key: string;

  constructor(account: RequestIdentity, sessionId: string) {
    const name = draftScopeName({ ...account, target: `session:${sessionId}` });
    this.key = UNSENT_REPLIES_KEY_PREFIX + name;
  }

  read(): Map<string, string> {
    const text = windowDraftMemory.getItem(this.key) ?? readStoredText("session", this.key);
    const stored = parseJson(text ?? "");
    return new Map(v.is(repliesSchema, stored) ? stored : []);
  }

  write(requestId: string, text: string | null): void {
    const replies = this.read();
    if (text) replies.set(requestId, text);
    else replies.delete(requestId);
    if (windowDraftMemory.refused(this.key)) return;
    const kept = replies.size > 0 ? JSON.stringify([...replies]) : null;
    if (kept) windowDraftMemory.setItem(this.key, kept);
    else windowDraftMemory.removeItem(this.key);
    writeStoredText("session", this.key, kept);
  }
}

export function unsentReplies(account: RequestIdentity, sessionId: string): string[] {
  return [...new UnsentReplies(account, sessionId).read().values()];
}

export interface UnsentReply extends AgentUnsentText {
  /** Give it each answer to the request. The reply is no longer needed once one has arrived. */
  follow(answer: Promise<unknown>): Promise<void>;
}

/** The ids of the requests that this window is answering. */
const answered = new Set<string>();

export function useUnsentReply(requestId: string): UnsentReply {
  const account = useOptionalZanvoZodaHost()?.ui?.accountSession;
  const { sessionId } = useTranscriptContext();
  return useMemo(() => {
    const replies = account && new UnsentReplies(account, sessionId);
    return {
      read: () => replies?.read().get(requestId) ?? null,
      write: (text) => replies?.write(requestId, text),
      async follow(answer) {
        answered.add(requestId);
        try {
          await answer;
          replies?.write(requestId, null);
        } finally {
          answered.delete(requestId);
        }
      },
    };
  }, [account, sessionId, requestId]);
}

/**
 * Another device or window can settle a request while the user writes about it. The composer then takes the
 * text, and the keyboard focus from its field.
 */
export function useRescuedReplies(runtime: AgentChatRuntime, sessionId: string): void {
  const host = useOptionalZanvoZodaHost();
  const account = host?.ui?.accountSession;
  const composer = useComposerInput();
  useEffect(() => {
    if (!account) return;
    const replies = new UnsentReplies(account, sessionId);
    const rescue = () => {
      const { messages, isLoaded } = runtime.getMessages(sessionId);
      // Until then, streamed text can be all that there is.
      if (!isLoaded) return;
      for (const [requestId, text] of replies.read()) {
        const isOpen = messages.some(
          (message) => requestIdOf(message) === requestId && isOpenRequest(message),
        );
        if (isOpen || answered.has(requestId)) continue;
        if (isWriting(text)) composer.current?.focus();
        replies.write(requestId, null);
        // It has arrived if only its response was lost.
        const records = host.store.getSnapshot().sessionMessages.get(sessionId)?.messages ?? [];
        if (records.some((record) => isAnsweredWith(record, requestId, text))) continue;
        const draft = sessionDraft(account, sessionId);
        const release = draft.retain();
        draft.takeReply(text);
        release();
      }
    };
    rescue();
    return subscriptionOf(runtime)(rescue);
  }, [account, composer, host, runtime, sessionId]);
}

function requestIdOf({ tool }: AgentChatMessage): string | undefined {
  return tool?.permission?.id ?? (tool && questionOf(tool)?.requestId);
}

function isAnsweredWith({ tool }: StoreMessage, requestId: string, text: string): boolean {
  const answer = tool?.permission?.reason ?? textOf(recordOf(tool?.result), "text");
  return tool?.id === requestId && answer?.trim() === text.trim();
}

/** Whether the text's field has the keyboard focus. The phone only tells that some field has it. */
function isWriting(text: string): boolean {
  const page = pageWindow();
  if (!page) return Boolean(TextInput.State.currentlyFocusedInput());
  const { activeElement } = page.document;
  return activeElement instanceof page.HTMLTextAreaElement && activeElement.value === text;
}
