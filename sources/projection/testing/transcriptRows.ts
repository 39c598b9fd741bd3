/** Builders of decrypted transcripts for tests. */
import type { DecryptedSessionMessage } from "@zanvo/sync";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { buildStoreMessages } from "../messages/storeMessages";

type Fields = Readonly<Record<string, unknown>>;

/** Numbers the records from 1: row "m3" has seq 3, the time 3000 and, as an event, the id "e3". */
export function transcript(...records: readonly unknown[]): DecryptedSessionMessage[] {
  return records.map((record, index) => {
    const seq = index + 1;
    const content =
      record instanceof AgentEvent
        ? { role: "session", content: { id: `e${seq}`, ...record.envelope } }
        : record;
    return { id: `m${seq}`, seq, localId: null, createdAt: seq * 1000, content };
  });
}

export function messagesOf(...records: readonly unknown[]): readonly StoreMessage[] {
  return buildStoreMessages(transcript(...records)).messages;
}

class AgentEvent {
  constructor(readonly envelope: Fields) {}
}

/** An event of the root agent in turn "t1", unless `envelope` says otherwise. */
export function event(ev: Fields, envelope: Fields = {}): unknown {
  return new AgentEvent({ role: "agent", agent: "agent_root", turn: "t1", ev, ...envelope });
}

export function userText(text: string, meta: Fields = {}): unknown {
  return { role: "user", content: { type: "text", text }, meta };
}

export function agentText(text: string, envelope?: Fields): unknown {
  return event({ t: "text", text }, envelope);
}

export function turnStart(fields: Fields = {}, envelope?: Fields): unknown {
  return event({ t: "turn-start", ...fields }, envelope);
}

export function turnEnd(status: string, envelope?: Fields): unknown {
  return event({ t: "turn-end", status }, envelope);
}

export function notice(zoda: string, presentation: string, text: string): unknown {
  return event({ t: "service", zoda, presentation, text });
}

export function toolStart(call: string, name: string, args: Fields = {}, fields?: Fields): unknown {
  return event({ t: "tool-call-start", call, name, args, ...fields });
}

export function toolEnd(call: string, result: unknown, fields?: Fields): unknown {
  return event({ t: "tool-call-end", call, result, ...fields });
}

export function gateStart(call: string, tool: string, args: Fields = {}, fields?: Fields): unknown {
  return toolStart(call, "zoda_permission", args, { title: tool, ...fields });
}

export function gateAnswer(call: string, permissions: Fields): unknown {
  return event({ t: "tool-call-end", call, permissions });
}
