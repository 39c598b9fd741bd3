/** The text in the drawer's Ask field. It lives in memory and only while its owner stays signed in. */
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { createListeners } from "@zanvo/zoda/lib/store";

export const MOBILE_DRAWER_ASK_TARGET_KEY = "draft:mobile-drawer-ask";

const MAX_DRAFT_LENGTH = 131_072;
const REPEAT_WINDOW_MS = 5000;

export interface MobileDrawerAskDraftSnapshot {
  readonly text: string;
  readonly revision: number;
}

/** Runs once the draft that holds a staged text has been sent. */
export type AskCompletion = () => Promise<unknown>;

export type AskTextUpdate = string | ((current: string) => string);

export const EMPTY_ASK_DRAFT: MobileDrawerAskDraftSnapshot = { text: "", revision: 0 };

export class MobileDrawerAskDraft {
  private snapshot = EMPTY_ASK_DRAFT;
  private retired = false;
  private readonly listeners = createListeners<[]>();
  private readonly completions = new Set<AskCompletion>();
  private lastReceived: { readonly text: string; readonly at: number } | null = null;
  readonly scope: ReadOwnerScope;
  private readonly current: () => boolean;

  /** `current` reports whether `scope` still owns the draft. */
  constructor(scope: ReadOwnerScope, current: () => boolean) {
    this.scope = scope;
    this.current = current;
  }

  readonly getSnapshot = (): MobileDrawerAskDraftSnapshot => this.snapshot;

  readonly subscribe = this.listeners.subscribe;

  readonly isCurrent = (): boolean => !this.retired && this.current();

  readonly setText = (value: AskTextUpdate): void => {
    if (!this.isCurrent()) return;
    const text = typeof value === "function" ? value(this.snapshot.text) : value;
    if (text.length > MAX_DRAFT_LENGTH) return;
    if (!text) this.completions.clear();
    this.commit(text);
  };

  /** Call this before sending and the result after success. Text typed in between is kept. */
  readonly captureAccepted = (expected = this.snapshot): (() => void) => {
    const captured = this.snapshot === expected ? [...this.completions] : [];
    let accepted = false;
    return () => {
      if (accepted || !this.isCurrent()) return;
      accepted = true;
      for (const completion of captured) {
        this.completions.delete(completion);
        quietly(completion);
      }
      if (this.snapshot === expected) this.commit("");
    };
  };

  /** Appends a text from outside the drawer. False when the draft is retired or would grow too long. */
  receive(text: string, completion: AskCompletion): boolean {
    if (!this.isCurrent()) return false;
    const held = this.snapshot.text;
    const appended = held ? `${held}\n\n${text}` : text;
    const next = this.isRepeat(text) ? held : appended;
    if (next.length > MAX_DRAFT_LENGTH) return false;
    this.lastReceived = { text, at: Date.now() };
    this.completions.add(completion);
    this.commit(next);
    return true;
  }

  retire(): void {
    if (this.retired) return;
    this.retired = true;
    this.completions.clear();
    this.lastReceived = null;
    this.publish("");
  }

  commit(text: string): void {
    if (text !== this.snapshot.text) this.publish(text);
  }

  private isRepeat(text: string): boolean {
    return (
      this.lastReceived?.text === text &&
      Date.now() - this.lastReceived.at < REPEAT_WINDOW_MS &&
      this.snapshot.text.endsWith(text)
    );
  }

  private publish(text: string): void {
    this.snapshot = { text, revision: this.snapshot.revision + 1 };
    this.listeners.emit();
  }
}
