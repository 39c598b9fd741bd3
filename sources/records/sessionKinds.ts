import { isFilledText } from "@zanvo/zoda/lib/records";
import type { Session } from "./session";

type MaybeSession = Pick<Session, "kind" | "workspaceId"> | null | undefined;

export function isToolFreeChatSession(session: MaybeSession): boolean {
  return session?.kind === "plain-chat" || session?.kind === "chat";
}

/** A code session in a project folder: the only kind with files, Git and terminals. */
export function isProjectZodaSession(session: MaybeSession): boolean {
  return session?.kind === "zoda" && isFilledText(session.workspaceId);
}

export function sessionRequiresVisibleWorkspace(session: MaybeSession): boolean {
  return isProjectZodaSession(session);
}
