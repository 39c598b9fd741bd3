/** A session's composer over a host whose server side is a few lists. */
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { useSession } from "@zanvo/zoda/hooks/storeHooks";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";
import { setTestHost, type TestHost } from "@zanvo/zoda/host/testing/testHost";
import { asRecord } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import type { ReactElement, ReactNode } from "react";
import { View } from "react-native";
import { ComposerHosts } from "../composerHosts";
import { SessionComposer } from "../sessionComposer";

const SESSION_ID = "session-1";
const FILES = ["greeting.ts", "greeting.test.ts", "index.ts"];
const MODELS = ["large", "small"].map((size) => ({
  id: `scripted-${size}`,
  providerLabel: "Local platform",
  reasoningCapabilities: { supportedEffortLevels: ["low", "high"] },
}));
const ENVIRONMENT = {
  id: "e1",
  name: "Laptop",
  kind: "host",
  lifecycleState: "running",
  machineId: "m1",
};

/**
 * Reads the session from the store, so that `updateSession` renders the composer anew, as news
 * from a server would.
 */
function StoredSessionComposer(): ReactElement | null {
  const session = useSession(SESSION_ID);
  return session && <SessionComposer session={session} />;
}

/**
 * Builds the host, stores one session in it and returns the handles for a test. Messages that were
 * sent end up in `sent`, queued ones in `queue`, and changes of settings in the stored session,
 * where the composer reads them again.
 */
export function createComposerHarness(
  options: { accountId?: string; sessions?: Partial<ZanvoZodaHostSessions> } = {},
) {
  const sent: string[] = [];
  const queue = createStore<QueuedMessage[]>([]);
  const dequeue = (id: string) => queue.update((all) => all.filter((each) => each.id !== id));
  // Refers to `host` before its declaration below, which works because nothing calls this until
  // `setTestHost` has returned.
  const session = () => host.store.getSnapshot().sessions.get(SESSION_ID);
  // Merges one level deep: passing `metadata` replaces all of it, so a test has to repeat the
  // flavor and configuration that it wants to keep.
  const updateSession = (fields: Partial<Session>) =>
    host.store.getSnapshot().applySessions([{ ...session(), id: SESSION_ID, ...fields }]);

  const host: TestHost = setTestHost({
    accountId: options.accountId,
    // Gives the same answer whatever is asked, so one object carries the fields for both models
    // and environments. A test that needs more replaces `host.api.fetch`.
    answer: () => Response.json({ models: MODELS, executionEnvironments: [ENVIRONMENT] }),
    sessions: {
      sendMessage: async (_id, text) => void sent.push(text),
      // Ends the turn in the stored session, which is where the composer looks to see whether the
      // agent is working.
      abortSession: async () => updateSession({ thinking: false }),
      async queueMessage(_id, text) {
        const stamps = { position: 0, version: 1, createdAt: 0, updatedAt: 0 };
        // The text doubles as the id, which lets `sendQueuedMessageNow` push the id as the sent
        // text. Messages queued together therefore need different texts, as `dequeue` removes each
        // one with a matching id.
        const message = { id: text, localId: null, text, meta: {}, ...stamps };
        queue.update((all) => [...all, message]);
        return message;
      },
      subscribeQueuedMessages: (_id, listener) =>
        queue.subscribe(() => listener(queue.getSnapshot())),
      deleteQueuedMessage: async (_id, id) => dequeue(id),
      async sendQueuedMessageNow(_id, id) {
        dequeue(id);
        sent.push(id);
      },
      async patchSessionMetadata(_id, patch) {
        const metadata = asRecord(session()?.metadata);
        // Merges the configuration field by field. Patching `{ modelMode: "small" }` leaves a
        // stored account alone, while an explicit null overwrites it.
        const zodaConfig = { ...asRecord(metadata.zodaConfig), ...asRecord(patch.zodaConfig) };
        updateSession({ metadata: { ...metadata, zodaConfig } });
      },
      setPermissionMode: async (_id, permissionMode) => updateSession({ permissionMode }),
      // Matches any part of the name, case included: "greeting" finds two files, "index" one. The
      // caller's `sessions` are spread after these methods and so replace those of the same name.
      searchFiles: async (_id, query) =>
        FILES.filter((name) => name.includes(query)).map((fileName) => ({
          fileName,
          filePath: "src/",
          fullPath: `src/${fileName}`,
          fileType: "file",
        })),
      ...options.sessions,
    },
  });
  // Has to follow the creation of the host, whose store it writes to. The model is the "large" one
  // of `MODELS`.
  updateSession({
    metadata: { flavor: "zanvo-code", zodaConfig: { modelMode: "scripted-large" } },
  });

  // Returns an element without rendering it, so that a test can first change the session or the
  // host's answers.
  const screen = (transcript?: ReactNode): ReactElement => (
    <ZanvoZodaHostProvider host={host}>
      <ComposerHosts ownerKey={SESSION_ID}>
        <View style={{ flex: 1 }}>{transcript}</View>
        <StoredSessionComposer />
      </ComposerHosts>
    </ZanvoZodaHostProvider>
  );
  const showMessages = (messages: readonly StoreMessage[]) =>
    host.store.getSnapshot().applySessionMessages(SESSION_ID, messages);
  return { host, screen, sent, session, updateSession, showMessages };
}
