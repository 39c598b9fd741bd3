import type { AgentUnsentText } from "@zanvo/zoda/agentTools/permission/permissionTypes";
import { draftScopeName } from "@zanvo/zoda/drafts/draftStorage";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { useOptionalZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useMemo } from "react";
import { useTranscriptContext } from "../transcriptContext";

/**
 * What the user has begun to write about a request. The window keeps it, since the request's row leaves
 * the page when the reader scrolls far away or looks at another session.
 */
export function useUnsentReply(requestId: string): AgentUnsentText {
  const account = useOptionalZanvoZodaHost()?.ui?.accountSession;
  const { sessionId } = useTranscriptContext();
  const target = JSON.stringify(["reply", sessionId, requestId]);
  const name = account ? draftScopeName({ ...account, target }) : null;
  return useMemo(
    () => ({
      read: () => name && windowDraftMemory.getItem(name),
      write(text) {
        if (name === null) return;
        if (text) windowDraftMemory.setItem(name, text);
        else windowDraftMemory.removeItem(name);
      },
    }),
    [name],
  );
}
