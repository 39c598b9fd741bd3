import { type DraftScope, draftScopeName } from "./draftStorage";
import { type DraftVisit, QaLocalDraftStore } from "./qaLocalDraftStore";
import type { WindowDraftMemory } from "./windowDraftMemory";

/** Keeps composer texts for the life of the window, without revisions or conflicts. */
export class WindowComposerTextStore extends QaLocalDraftStore {
  constructor(memory: WindowDraftMemory) {
    super(() => memory);
  }

  override key(scope: DraftScope): string {
    return `zanvo.start-text:${draftScopeName(scope)}`;
  }

  override write(visit: DraftVisit, text: string): void {
    const memory = this.storage();
    visit.text = text;
    if (text) memory.setItem(visit.key, text);
    else memory.removeItem(visit.key);
    visit.raw = memory.getItem(visit.key);
  }

  /** A starting text replaces the remembered one; an empty one lets it show. */
  protected override load(visit: DraftVisit): void {
    visit.raw = this.storage().getItem(visit.key);
    if (visit.raw === null) return;
    if (visit.text) this.write(visit, visit.text);
    else visit.text = visit.raw;
  }
}
