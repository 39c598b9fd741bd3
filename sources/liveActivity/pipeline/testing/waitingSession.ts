/*
 * Prepares the state that live tests start from: a fresh account with one session that waits for a
 * permission. Rows and messages go through the store's own actions, so tests see what a real load
 * would leave behind. The result hands back the store's state as a function, because a snapshot
 * kept from earlier would miss later changes.
 */
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { buildZanvoLiveSnapshot } from "@zanvo/zoda/notifications/live/liveSnapshot";
import { openFreshAccount } from "@zanvo/zoda/notifications/testing/freshNotifications";
import type { SessionRow } from "@zanvo/zoda/records/session";
import type { StoreMessage, StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { vi } from "vitest";
import { projectZanvoLiveApprovals } from "../liveApprovalCandidates";

/**
 * The overrides are spread last and replace whole fields: passing `input` drops the default
 * command instead of merging with it.
 */
export function gateStart(tool: Partial<StoreToolCall> = {}, text = "Bash"): StoreMessage {
  return {
    id: "row",
    seq: 1,
    createdAt: 1,
    kind: "tool-call",
    role: "agent",
    text,
    content: { t: "tool-call-start" },
    tool: {
      id: "zoda:bash:1",
      name: "zoda_permission",
      state: "running",
      input: { command: "ls" },
      ...tool,
    },
  };
}

/** A fresh account whose session "s1" waits for the user, with this transcript loaded. */
export async function openWaitingSession(
  messages = [gateStart()],
  fields: Partial<SessionRow> = {},
) {
  const allowPermission = vi.fn(async () => undefined);
  const host = await openFreshAccount({ sessions: { allowPermission } });
  const state = () => host.store.getSnapshot();
  const owner = currentReadOwnerScope(host);
  // `fields` can override anything here, but the messages below are stored under "s1", so another
  // id would part the session from its transcript.
  const rows = [
    { id: "s1", attention: "awaiting" as const, metadata: { title: "Fix login" }, ...fields },
  ];
  state().applyResourceSnapshot(
    { resource: "sessions", rows, dataReady: true },
    state().beginResourceLoad("sessions", owner),
  );
  state().applySessionMessages("s1", messages);
  state().setSessionMessagesLoadState("s1", { status: "ready", error: null });
  return {
    host,
    owner,
    state,
    allowPermission,
    // The snapshot is built from the state at the time of the call, so changes made after opening
    // are included.
    build: () =>
      buildZanvoLiveSnapshot({
        now: Date.now(),
        sessions: [...state().sessions.values()],
        approvalCandidates: projectZanvoLiveApprovals(state(), owner, Date.now()),
      }),
  };
}
