/**
 * The sessions that this window starts. Each has its screen and its composer from the first moment, because
 * whoever presses "New" begins to type at once.
 */
import { keepStartingText } from "@zanvo/zoda/drafts/startingText";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { randomUuid } from "@zanvo/zoda/platform/crypto";
import type { Session } from "@zanvo/zoda/records/session";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { mergeSession } from "@zanvo/zoda/store/mergeRules";
import { StartSessionOutcomeUnknownError } from "@zanvo/zoda/zodaSessions/launch/launchErrors";
import { OpenDraft } from "../composer/openDraft";
import {
  openStartedSession,
  openStartingSession,
  useOpenSessionId,
  useStartingWorkspaceId,
} from "../navigation";
import { failureSentence, startSessionIn } from "./startSessionIn";

export interface SessionStart {
  readonly workspace: Workspace;
  /** Stands in for the session, with an id of its own, until the server has made it. */
  readonly provisional: Session;
  readonly draft: OpenDraft;
  /** Drops the copy of the text that this window would offer at its next start in the workspace. */
  readonly forgetText?: () => void;
  readonly sessionId: string | null;
  readonly failure: string | null;
  /** The sessions from before a start that may have succeeded. */
  readonly sessionsBefore?: ReadonlyMap<string, Session>;
}

/** The last start in each workspace. */
type Starts = Store<ReadonlyMap<string, SessionStart>>;

/** Weak, because nothing may keep the data of an account that was closed. */
const startsOfHosts = new WeakMap<StandaloneZanvoZodaHost, Starts>();

function startsOf(host: StandaloneZanvoZodaHost): Starts {
  const starts: Starts = startsOfHosts.get(host) ?? createStore(new Map());
  startsOfHosts.set(host, starts);
  return starts;
}

/** Starts a session in the workspace and shows it. After a failure, the text that was written is still there. */
export async function startSession(
  host: StandaloneZanvoZodaHost,
  workspace: Workspace,
): Promise<void> {
  const { id: workspaceId } = workspace;
  const starts = startsOf(host);
  const last = starts.getSnapshot().get(workspaceId);
  const start: SessionStart = {
    ...(last?.failure ? last : blankStart(host, workspaceId)),
    workspace,
    sessionId: null,
    failure: null,
  };
  const keep = (change: Partial<SessionStart>): void =>
    starts.update((all) => new Map(all).set(workspaceId, { ...start, ...change }));
  keep({});
  openStartingSession(workspaceId);
  const earlier = start.sessionsBefore ?? host.store.getSnapshot().sessions;
  try {
    await start.draft.hold(async () => {
      const sessionId =
        (start.sessionsBefore && (await findStarted(host, workspace, earlier))) ??
        (await startSessionIn(workspace));
      // The message that waits would go to an agent that nobody chose for it.
      if (earlier.has(sessionId))
        throw new StartSessionOutcomeUnknownError("It named an earlier session.");
      // A message that waits for the session needs its key. If it fails to load, the session's screen says so.
      await host.sessions.refreshSession(sessionId).catch(() => undefined);
      const account = host.ui?.accountSession;
      if (account) start.draft.belongTo(account, sessionId);
      start.forgetText?.();
      keep({ sessionId });
      openStartedSession(workspaceId, sessionId);
    });
  } catch (error) {
    const isOpen = error instanceof StartSessionOutcomeUnknownError;
    keep({ failure: failureSentence(error), ...(isOpen && { sessionsBefore: earlier }) });
  }
}

/** It begins with what was written for a start that a reload or the closing of the account cut short. */
function blankStart({ ui }: StandaloneZanvoZodaHost, workspaceId: string) {
  const draft = new OpenDraft();
  return {
    provisional: mergeSession(null, { id: randomUuid(), workspaceId, metadata: {} }),
    draft,
    forgetText: ui?.accountSession && keepStartingText(ui.accountSession, workspaceId, draft.text),
  };
}

/** The session that the last start made although its response was lost. Another start would make a second. */
async function findStarted(
  { sessions, store }: StandaloneZanvoZodaHost,
  workspace: Workspace,
  earlier: ReadonlyMap<string, Session>,
): Promise<string | undefined> {
  await sessions.refreshSessions();
  return [...store.getSnapshot().sessions.values()].find(
    ({ id, workspaceId, lastMessageAt, archived }) =>
      !earlier.has(id) && workspaceId === workspace.id && !lastMessageAt && !archived,
  )?.id;
}

export function useLastStart(workspaceId: string): SessionStart | undefined {
  return useStore(startsOf(useZanvoZodaHost())).get(workspaceId);
}

/** The start of the open session. It stays the same when the session gets its id. */
export function useOpenStart(): SessionStart | undefined {
  const starts = useStore(startsOf(useZanvoZodaHost()));
  const sessionId = useOpenSessionId();
  const workspaceId = useStartingWorkspaceId();
  if (workspaceId !== null) return starts.get(workspaceId);
  return [...starts.values()].find(
    (start) => start.sessionId !== null && start.sessionId === sessionId,
  );
}
