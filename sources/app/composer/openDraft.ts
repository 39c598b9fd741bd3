/** A composer's text as a shared draft: it survives a reload and follows edits in other windows. */
import { afterComposition, endComposition } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { draftScopeName } from "@zanvo/zoda/drafts/draftStorage";
import {
  type DraftKeeperEntry,
  type DraftKeeperEnvironment,
  defaultDraftKeeperEnvironment,
  sharedDraftKeeper,
} from "@zanvo/zoda/drafts/sharedDraftKeeper";
import {
  forgetUnconfirmedSend,
  keepUnconfirmedSend,
  readUnconfirmedSend,
  type UnconfirmedSend,
} from "@zanvo/zoda/drafts/unconfirmedSend";
import { windowDraftMemory } from "@zanvo/zoda/drafts/windowDraftMemory";
import { textBehind, trimWritten, trimWrittenStart } from "@zanvo/zoda/drafts/writtenText";
import { createListeners, createStore, type Store } from "@zanvo/zoda/lib/store";
import { randomUuid } from "@zanvo/zoda/platform/crypto";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";

const LATE_ENTER_MS = 500;

type Send = (text: string, localId: string) => Promise<unknown>;

/** The drafts in use. A user who leaves during a send and returns finds that same send. */
const openDrafts = new Map<string, OpenDraft>();

export function sessionDraft(account: RequestIdentity, sessionId: string): OpenDraft {
  const name = draftName(account, sessionId);
  return openDrafts.get(name) ?? new OpenDraft(name, sessionId);
}

/** Writes into a composer that may not be on the screen yet. */
export function fillSessionDraft(account: RequestIdentity, sessionId: string, text: string): void {
  const draft = sessionDraft(account, sessionId);
  const release = draft.retain();
  draft.text.set(text);
  release();
}

function draftName(account: RequestIdentity, sessionId: string): string {
  return draftScopeName({ ...account, target: `session:${sessionId}` });
}

/**
 * The text in a composer. Without a name it is for a session that is still being started: it is not saved
 * here (see `keepStartingText`), and no message leaves before `belongTo`.
 */
export class OpenDraft {
  readonly text = createStore("");
  readonly isSending = createStore(false);
  /** How many actions run that let no message leave. */
  readonly holds: Store<number>;
  readonly isUnsaved = createStore(false);
  /** The local id of the last message, until it is known to have arrived. */
  readonly unansweredId = createStore<string | null>(null);
  /** Sends the text once no such action runs. */
  readonly waitingSubmit = createStore<((sessionId: string) => void) | null>(null);
  /** True while an Enter can still arrive that was meant for another field. */
  ignoresEnter = false;
  private users = 0;
  private entry: DraftEntry | null = null;
  /** This window's own copy, since the stored one may be missing or be another window's. */
  private unconfirmed: UnconfirmedSend | null = null;

  constructor(
    private name = "",
    private sessionId = "",
  ) {
    this.holds = createStore(name ? 0 : 1);
    this.text.subscribe(() => this.forgetReplacedSend());
  }

  /** Keeps the text saved and in sync until every caller has released it. */
  retain(): () => void {
    this.users += 1;
    if (this.name) {
      this.entry ??= this.openEntry();
      openDrafts.set(this.name, this);
    }
    return () => {
      this.users -= 1;
      if (this.users > 0 || !this.entry) return;
      const { entry } = this;
      this.entry = null;
      openDrafts.delete(this.name);
      entry.retire();
    };
  }

  /** The session has been started. */
  belongTo(account: RequestIdentity, sessionId: string): void {
    this.name = draftName(account, sessionId);
    this.sessionId = sessionId;
    const release = this.retain();
    this.endHold();
    release();
  }

  /** Takes the user's edit. */
  edit(text: string): void {
    if (text.trimEnd() !== this.text.getSnapshot().trimEnd()) this.waitingSubmit.set(null);
    this.text.set(text);
  }

  /** Takes what the user was writing in a field that is gone. */
  takeReply(text: string): void {
    this.edit([this.text.getSnapshot().trimEnd(), text].filter(Boolean).join("\n"));
    this.ignoresEnter = true;
    setTimeout(() => {
      this.ignoresEnter = false;
    }, LATE_ENTER_MS);
  }

  /**
   * Calls back as soon as nothing holds the draft, even if the user has left the composer by then. After a
   * failure or a further edit the text stays where it is.
   */
  onceFree(submit: (sessionId: string) => void): void {
    this.waitingSubmit.set(submit);
  }

  /** Lets no message leave while the action runs. */
  async hold(action: () => Promise<unknown>): Promise<void> {
    // The user may leave meanwhile. The sent text must still leave the draft, and a waiting one follow it.
    const release = this.retain();
    this.holds.update((count) => count + 1);
    try {
      await action();
    } catch (error) {
      this.waitingSubmit.set(null);
      throw error;
    } finally {
      this.endHold();
      release();
    }
  }

  /** Hands the text to `send`, and takes it out of the draft only once that has succeeded. */
  submit(send: Send): Promise<void> {
    // An earlier message can still be in the text because a composition followed it.
    endComposition();
    return this.hold(async () => {
      this.isSending.set(true);
      try {
        await this.deliver(send);
      } finally {
        this.isSending.set(false);
      }
    });
  }

  /** Call it when the message with `unansweredId` is in the session: its send then counts as a success. */
  accept(): void {
    afterComposition(() => this.removeAccepted());
  }

  private removeAccepted(): void {
    const accepted = this.unconfirmed ?? readUnconfirmedSend(this.name);
    const isStillThere = accepted?.localId === this.unansweredId.getSnapshot();
    this.unansweredId.set(null);
    if (!accepted || !isStillThere) return;
    this.unconfirmed = null;
    forgetUnconfirmedSend(this.name);
    this.text.update((now) => trimWrittenStart(textBehind(accepted.text, now) ?? now));
  }

  private async deliver(send: Send): Promise<void> {
    const text = trimWritten(this.text.getSnapshot());
    const earlier = this.unconfirmed ?? readUnconfirmedSend(this.name);
    const attempt = earlier?.text === text ? earlier : { text, localId: randomUuid() };
    this.unconfirmed = attempt;
    keepUnconfirmedSend(this.name, attempt);
    this.unansweredId.set(attempt.localId);
    try {
      await send(text, attempt.localId);
      this.accept();
    } catch (error) {
      // The message can be in the session although its response was lost.
      if (this.unansweredId.getSnapshot() === null) return;
      // What was typed during the send is a message of its own.
      afterComposition(() => this.text.update((now) => breakLineAfter(text, now)));
      throw error;
    }
  }

  private endHold(): void {
    this.holds.update((count) => count - 1);
    if (this.holds.getSnapshot() > 0) return;
    const submit = this.waitingSubmit.getSnapshot();
    this.waitingSubmit.set(null);
    if (this.text.getSnapshot().trim() !== "") submit?.(this.sessionId);
  }

  private openEntry(): DraftEntry {
    const entry = new DraftEntry(this.name, this.text);
    const keeper = sharedDraftKeeper(entry, this.name, draftEnvironment);
    // Another window's edit has to wait for a composition here, which it would repeat.
    keeper.attach({
      writes: () => true,
      receive: (change) => afterComposition(() => keeper.take(change)),
    });
    const stop = entry.subscribe(() =>
      entry.isRetired ? stop() : keeper.typed(this.text.getSnapshot()),
    );
    const followSaveError = (): void => this.isUnsaved.set(keeper.saveError !== null);
    followSaveError();
    keeper.onSaveErrorChange(followSaveError);
    this.forgetReplacedSend();
    this.unansweredId.update((id) => id ?? readUnconfirmedSend(this.name)?.localId ?? null);
    return entry;
  }

  /** Once the user has replaced the text, the same words are a new message and no longer a retry. */
  private forgetReplacedSend(): void {
    const isReplaced = (send: UnconfirmedSend | null): boolean =>
      send !== null && textBehind(send.text, this.text.getSnapshot()) === null;
    if (isReplaced(this.unconfirmed)) this.unconfirmed = null;
    if (isReplaced(readUnconfirmedSend(this.name))) forgetUnconfirmedSend(this.name);
  }
}

function draftEnvironment(): DraftKeeperEnvironment {
  const environment = defaultDraftKeeperEnvironment(true);
  // On the phone, `openKeptTexts` saves what the window's memory holds.
  return { ...environment, storage: environment.storage ?? windowDraftMemory };
}

function breakLineAfter(sent: string, draft: string): string {
  const rest = textBehind(sent, draft) ?? "";
  return /^\S/.test(rest) ? `${draft.slice(0, -rest.length)}\n${rest}` : draft;
}

class DraftEntry implements DraftKeeperEntry {
  isRetired = false;
  private readonly retiring = createListeners<[]>();
  private readonly retired = createListeners<[]>();
  readonly beforeRetire = this.retiring.subscribe;

  constructor(
    private readonly name: string,
    private readonly text: Store<string>,
  ) {}

  isCurrent(): boolean {
    return !this.isRetired && !windowDraftMemory.refused(this.name);
  }

  getSnapshot(): { readonly text: string } {
    return { text: this.text.getSnapshot() };
  }

  follow(text: string): void {
    this.text.set(text);
  }

  subscribe(listener: () => void): () => void {
    const stops = [this.text.subscribe(listener), this.retired.subscribe(listener)];
    return () => {
      for (const stop of stops) stop();
    };
  }

  retire(): void {
    this.retiring.emit();
    this.isRetired = true;
    this.retired.emit();
  }
}
