/** Chooses the sessions that the list shows. */
import { useAllSessions, useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import type { Session } from "@zanvo/zoda/records/session";
import { useMemo, useState } from "react";
import { useSteadyOrder } from "./useSteadyOrder";

const NO_IDS: readonly string[] = [];

export interface ListedSessions {
  readonly sessions: readonly Session[];
  /** Some sessions are not listed yet, because they wait for their keys. */
  readonly isIncomplete: boolean;
  readonly hasArchive: boolean;
  /** The list shows the archived sessions in place of the others. */
  readonly showsArchive: boolean;
  setShowsArchive(shows: boolean): void;
}

export function useListedSessions(openSessionId: string | null): ListedSessions {
  const undecrypted = useUndecryptedSessions(openSessionId);
  const all = useSteadyOrder(useAllSessions());
  const [archived, others] = useMemo(() => {
    const readable = all.filter(({ id }) => !undecrypted.has(id));
    return [
      readable.filter(({ archived }) => archived),
      readable.filter(({ archived }) => !archived),
    ];
  }, [all, undecrypted]);

  const [showsArchive, setShowsArchive] = useState(false);
  const hasArchive = archived.length > 0;
  // A session that is opened or restored while the archive shows would be in no list on the screen.
  const openId = others.find(({ id }) => id === openSessionId)?.id;
  const [lastOpenId, setLastOpenId] = useState(openId);
  if (openId !== lastOpenId) setLastOpenId(openId);
  if (showsArchive && (!hasArchive || (openId && openId !== lastOpenId))) setShowsArchive(false);

  const sessions = showsArchive ? archived : others;
  return {
    sessions,
    isIncomplete: undecrypted.size > 0,
    hasArchive,
    showsArchive,
    setShowsArchive,
  };
}

/**
 * The sessions that wait for their keys. They have no titles yet, and each would show as its id. The
 * list brings the keys, but the open session gets its own before.
 */
function useUndecryptedSessions(openSessionId: string | null): ReadonlySet<string> {
  const ids = useZanvoZodaStorage(({ resourceStates, sessions, sessionMessages }) => {
    const all = [...sessions.values()];
    const hasKeys = all.some(({ id, agentState }) => agentState && id !== openSessionId);
    if (hasKeys && resourceStates.sessions.status === "ready") return NO_IDS;
    return all
      .filter(({ agentState, metadata }) => !agentState && !metadata)
      .map(({ id }) => id)
      .filter((id) => sessionMessages.get(id)?.loadState.status !== "unreadable");
  });
  return useMemo(() => new Set(ids), [ids]);
}
