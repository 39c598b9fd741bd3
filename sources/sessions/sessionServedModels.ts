/** The last non-empty model list of each session, shared by all hosts. */
import { createStore } from "@zanvo/zoda/lib/store";
import { useSyncExternalStore } from "react";
import type { ServedModel } from "./servedModels";

type MaybeId = string | null | undefined;

const servedModels = createStore<ReadonlyMap<string, readonly ServedModel[]>>(new Map());

export function setSessionServedModels(sessionId: string, models: readonly ServedModel[]): void {
  // Handing in the array already stored under the id returns the current map itself; otherwise a
  // copy is changed, so earlier snapshots stay as they were.
  servedModels.update((lists) =>
    lists.get(sessionId) === models ? lists : new Map(lists).set(sessionId, models),
  );
}

export function getSessionServedModels(sessionId?: MaybeId): readonly ServedModel[] | undefined {
  return sessionId ? servedModels.getSnapshot().get(sessionId) : undefined;
}

export function useSessionServedModels(sessionId?: MaybeId): readonly ServedModel[] | undefined {
  // Returns the stored array, not a copy, because `useSyncExternalStore` needs the same reference
  // until the store changes.
  const read = () => getSessionServedModels(sessionId);
  return useSyncExternalStore(servedModels.subscribe, read, read);
}
