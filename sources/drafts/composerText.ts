/** The window's composer text store, its hooks, and the checkpoint that runs before an update. */
import { createListeners } from "@zanvo/zoda/lib/store";
import { sameAccount } from "@zanvo/zoda/records/ownerScope";
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useReducer, useState } from "react";
import type { DraftScope } from "./draftStorage";
import { QA_LOCAL_BUILD_ENABLED } from "./qaLocalBuild";
import type { DraftVisit } from "./qaLocalDraftStore";
import { saveSharedDraftsNow } from "./sharedDraftKeeper";
import { WindowComposerTextStore } from "./windowComposerTextStore";
import { windowDraftMemory } from "./windowDraftMemory";

const store = new WindowComposerTextStore(windowDraftMemory);

/** Throws a sentence for the user unless every shared draft and every open text is stored. */
export function checkpointQaLocalDrafts(): void {
  const failure = saveSharedDraftsNow();
  if (failure) throw new Error(failure);
  store.checkpoint();
}

/** Lets a mounted component veto an update by throwing from `guard`. */
export function useQaLocalUpdateGuard(
  id: string,
  guard: () => void,
  enabled = QA_LOCAL_BUILD_ENABLED,
): void {
  const latestGuard = useEffectEvent(guard);
  useEffect(
    () => (enabled ? store.registerGuard(id, () => latestGuard()) : undefined),
    [id, enabled],
  );
}

export interface DraftTextSource {
  read(): string;
  subscribe(listener: () => void): () => void;
}

export type DraftTextSetter = (next: string | ((current: string) => string)) => void;

/** Binds a composer's text to a scope. Typing notifies the source's listeners and renders nothing. */
export function useQaLocalComposerText(
  enabled: boolean,
  scope: DraftScope | null,
  startingText: string,
  onOpened?: (text: string, stored: boolean) => void,
  resetToken: unknown = null,
): readonly [source: DraftTextSource, setText: DraftTextSetter, error: string | null] {
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const key = scope && store.key(scope);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the scope, and a later starting text must not reopen the visit
  const visit = useMemo(
    () => (enabled && scope ? store.open(scope, startingText) : null),
    [enabled, key],
  );
  const [binding] = useState(() => new TextBinding(visit, startingText, resetToken, rerender));

  useLayoutEffect(() => binding.bind(key, visit), [binding, key, visit]);
  useLayoutEffect(() => binding.reset(resetToken, startingText));
  useLayoutEffect(() => (visit ? store.registerVisit(visit) : undefined), [visit]);
  const reportOpened = useEffectEvent((opened: DraftVisit) =>
    onOpened?.(opened.text, opened.raw !== null),
  );
  useLayoutEffect(() => {
    if (visit) reportOpened(visit);
  }, [visit]);

  const setText = useMemo(() => binding.setterFor(visit), [binding, visit]);
  return [binding, setText, visit?.error ?? null];
}

/** One composer's text as it moves between scopes, and the fallback it has without one. */
class TextBinding implements DraftTextSource {
  private readonly listeners = createListeners<[]>();
  private key: string | null;
  private fallback: string;
  private lastKnown: string;
  /** The scope that the text was last bound to, which decides where it may be carried. */
  private lastScope: DraftScope | null = null;

  constructor(
    private visit: DraftVisit | null,
    startingText: string,
    private resetToken: unknown,
    private readonly rerender: () => void,
  ) {
    this.key = visit?.key ?? null;
    this.fallback = startingText;
    this.lastKnown = startingText;
  }

  readonly read = (): string => this.visit?.text ?? this.fallback;
  readonly subscribe = this.listeners.subscribe;

  bind(key: string | null, visit: DraftVisit | null): void {
    const shown = this.read();
    const previous = this.visit;
    if (visit && this.key === null && this.mayCarryInto(visit)) {
      store.write(visit, this.lastKnown);
      this.rerender();
    }
    if (key === null && previous) {
      this.fallback = previous.text;
      this.lastKnown = previous.text;
    }
    if (visit) {
      this.lastKnown = visit.text;
      this.lastScope = visit.scope;
    }
    this.key = key;
    this.visit = visit;
    if (this.read() !== shown) this.listeners.emit();
  }

  reset(token: unknown, startingText: string): void {
    if (Object.is(token, this.resetToken)) return;
    this.resetToken = token;
    if (!this.visit) this.setFallback(startingText);
  }

  setterFor(visit: DraftVisit | null): DraftTextSetter {
    return (next) => {
      const resolve = (current: string) => (typeof next === "string" ? next : next(current));
      if (!visit) return this.setFallback(resolve(this.lastKnown));
      if (visit !== this.visit) return;
      const { error } = visit;
      this.lastKnown = resolve(visit.text);
      store.write(visit, this.lastKnown);
      this.listeners.emit();
      if (visit.error !== error) this.rerender();
    };
  }

  private setFallback(text: string): void {
    this.fallback = text;
    this.lastKnown = text;
    this.listeners.emit();
  }

  /** Text typed before the scope was known is kept, but never moved into another account. */
  private mayCarryInto({ raw, revision, scope }: DraftVisit): boolean {
    const from = this.lastScope ?? scope;
    return sameAccount(from, scope) && raw === null && revision === 0 && this.lastKnown !== "";
  }
}
