/**
 * A replicated text with attachments. Every character has a unique id and is anchored after the
 * character it was typed behind, so replicas that applied the same changes, in any order and any
 * number of times, show the same text.
 */
import { fnv1a } from "@zanvo/zoda/lib/hash";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type {
  DraftFileEntry,
  DraftGoneSpan,
  DraftId,
  DraftRun,
  SharedDraftChange,
} from "./draftChange";

export { readDraftChange, type SharedDraftChange } from "./draftChange";

/** Spreading a whole large paste into one call would overflow the stack. */
const MAX_SPREAD = 10_000;

interface CharacterNode {
  readonly id: DraftId;
  readonly after: DraftId | null;
  /** One code point; empty for a character that was already removed when it arrived. */
  readonly value: string;
  dead: boolean;
}

/** Values by id. A text as the key of every character would take more memory than all the rest. */
class IdMap<Value> {
  private readonly sites = new Map<string, Map<number, Value>>();

  get([counter, site]: DraftId): Value | undefined {
    return this.sites.get(site)?.get(counter);
  }

  set([counter, site]: DraftId, value: Value): void {
    const values = this.sites.get(site) ?? new Map<number, Value>();
    this.sites.set(site, values.set(counter, value));
  }

  values(): Value[] {
    return [...this.sites.values()].flatMap((values) => [...values.values()]);
  }
}

export function newDraftSite(): string {
  return Math.random().toString(36).slice(2, 10).padEnd(8, "0");
}

export class SharedDraft {
  /** The greatest counter seen in any id. */
  clock = 0;
  private readonly chars: CharacterNode[] = [];
  private readonly known = new IdMap<CharacterNode>();
  /** Includes ids whose character has not arrived yet. */
  private readonly gone = new IdMap<DraftId>();
  /** Runs whose anchor has not arrived yet. */
  private waiting: DraftRun[] = [];
  private readonly files = new Map<string, DraftFileEntry>();

  constructor(readonly site: string = newDraftSite()) {}

  text(): string {
    let text = "";
    for (const node of this.chars) if (!node.dead) text += node.value;
    return text;
  }

  attachments(): UnknownRecord[] {
    return [...this.files.values()]
      .sort((left, right) => (later(left.version, right.version) ? 1 : -1))
      .flatMap(({ item }) => (item ? [item] : []));
  }

  /** Turns the text into `text` by one contiguous replacement. */
  type(text: string): SharedDraftChange | null {
    // This runs on every keystroke, so it walks the nodes in place instead of copying them.
    const { chars } = this;
    let [firstNode, start] = [0, 0];
    let after: DraftId | null = null;
    for (let node = chars[0]; node; node = chars[++firstNode]) {
      if (node.dead) continue;
      // Comparing code points keeps a lone surrogate from matching the first half of a pair.
      if (text.codePointAt(start) !== node.value.codePointAt(0)) break;
      start += node.value.length;
      after = node.id;
    }
    let [lastNode, end] = [chars.length - 1, text.length];
    for (let node = chars[lastNode]; node && lastNode >= firstNode; node = chars[--lastNode]) {
      if (node.dead) continue;
      const offset = end - node.value.length;
      if (offset < start || !text.startsWith(node.value, offset)) break;
      end = offset;
    }

    const removed = chars
      .slice(firstNode, lastNode + 1)
      .flatMap(({ dead, id }) => (dead ? [] : [id]));
    const inserted = text.slice(start, end);
    if (removed.length === 0 && !inserted) return null;
    return this.applyOwn({
      runs: inserted ? [{ after, id: [this.clock + 1, this.site], text: inserted }] : [],
      gone: spansOf(removed),
    });
  }

  /** Gives an empty draft its starting text under ids that every replica derives alike. */
  seed(text: string): SharedDraftChange | null {
    if (!text || this.text()) return null;
    const site = `seed-${fnv1a(text).toString(36)}-${text.length}`;
    // The ids of an earlier seeding of this text are dead, so each seeding takes the next block.
    // Rounding up to whole blocks keeps replicas in step that saw only part of the earlier one.
    const length = Array.from(text).length;
    const start = Math.ceil(this.highestRemovedCounter(site) / length) * length + 1;
    return this.applyOwn({ runs: [{ after: null, id: [start, site], text }] });
  }

  /** Sets an attachment, or removes it with null. */
  file(key: string, item: UnknownRecord | null): SharedDraftChange {
    return this.applyOwn({ files: [{ key, version: [this.clock + 1, this.site], item }] });
  }

  apply(change: SharedDraftChange): void {
    for (const [start, site, count] of change.gone) {
      for (let offset = 0; offset < count; offset += 1) this.remove([start + offset, site]);
    }
    for (const entry of change.files) {
      this.observe(entry.version);
      const held = this.files.get(entry.key);
      if (!held || later(entry.version, held.version)) this.files.set(entry.key, entry);
    }
    this.waiting = this.waiting.concat(change.runs);
    this.insertAnchoredRuns();
  }

  /**
   * Applies a whole state that has lost some runs. The runs anchored on those would wait forever,
   * so they are removed and typed again; a replica that still has them then shows them only once.
   */
  salvage(state: SharedDraftChange): void {
    this.apply(state);
    for (const { id, text } of this.waiting.splice(0)) {
      for (const offset of Array.from(text).keys()) this.remove([id[0] + offset, id[1]]);
    }
    this.type(state.runs.map((run) => run.text).join(""));
  }

  /** The whole replica as one change. Removed characters travel as blanks, never as text. */
  state(): SharedDraftChange {
    const runs: { after: DraftId | null; id: DraftId; text: string; blank?: number }[] = [];
    let previous: CharacterNode | undefined;
    for (const node of this.chars) {
      const run = runs.at(-1);
      if (!run || !previous || !continues(node, previous)) {
        const { after, id } = node;
        runs.push(node.dead ? { after, id, text: "", blank: 1 } : { after, id, text: node.value });
      } else if (run.blank) run.blank += 1;
      else run.text += node.value;
      previous = node;
    }
    return {
      runs: [...runs, ...this.waiting],
      gone: spansOf(this.gone.values()),
      files: [...this.files.values()],
    };
  }

  private applyOwn(parts: Partial<SharedDraftChange>): SharedDraftChange {
    const change = { runs: [], gone: [], files: [], ...parts };
    this.apply(change);
    return change;
  }

  private observe([counter]: DraftId): void {
    if (counter > this.clock) this.clock = counter;
  }

  private highestRemovedCounter(site: string): number {
    let highest = 0;
    for (const id of this.gone.values()) if (id[1] === site) highest = Math.max(highest, id[0]);
    return highest;
  }

  private remove(id: DraftId): void {
    this.observe(id);
    const node = this.known.get(id);
    this.gone.set(id, node?.id ?? id);
    if (node) node.dead = true;
  }

  private insertAnchoredRuns(): void {
    let before: number;
    do {
      before = this.waiting.length;
      const unanchored: DraftRun[] = [];
      for (const run of this.waiting) {
        if (run.after === null || this.known.get(run.after)) this.insert(run);
        else unanchored.push(run);
      }
      this.waiting = unanchored;
    } while (this.waiting.length < before);
  }

  private insert(run: DraftRun): void {
    const values = run.blank ? new Array<string>(run.blank).fill("") : Array.from(run.text);
    let after = run.after;
    let fresh: CharacterNode[] = [];
    values.forEach((value, offset) => {
      const id: DraftId = [run.id[0] + offset, run.id[1]];
      this.observe(id);
      if (run.blank) this.remove(id);
      if (this.known.get(id)) {
        this.place(fresh);
        fresh = [];
      } else {
        const node = { id, after, value, dead: this.gone.get(id) !== undefined };
        this.known.set(id, node);
        fresh.push(node);
      }
      after = id;
    });
    this.place(fresh);
  }

  /** Places consecutive new characters at once: nothing already here can sort between them. */
  private place(nodes: readonly CharacterNode[]): void {
    const [first] = nodes;
    if (!first) return;
    const anchor = first.after && this.known.get(first.after);
    let position = anchor ? this.chars.lastIndexOf(anchor) + 1 : 0;
    for (let next = this.chars[position]; next && later(next.id, first.id); ) {
      position += 1;
      next = this.chars[position];
    }
    for (let offset = 0; offset < nodes.length; offset += MAX_SPREAD) {
      this.chars.splice(position + offset, 0, ...nodes.slice(offset, offset + MAX_SPREAD));
    }
  }
}

function later(left: DraftId, right: DraftId): boolean {
  return left[0] === right[0] ? left[1] > right[1] : left[0] > right[0];
}

function continues(node: CharacterNode, previous: CharacterNode): boolean {
  const [counter, site] = previous.id;
  return (
    node.dead === previous.dead &&
    node.after?.[0] === counter &&
    node.after[1] === site &&
    node.id[0] === counter + 1 &&
    node.id[1] === site
  );
}

function spansOf(ids: DraftId[]): DraftGoneSpan[] {
  ids.sort((left, right) => {
    if (left[1] === right[1]) return left[0] - right[0];
    return left[1] < right[1] ? -1 : 1;
  });
  const spans: [number, string, number][] = [];
  for (const [counter, site] of ids) {
    const last = spans.at(-1);
    if (last && last[1] === site && last[0] + last[2] === counter) last[2] += 1;
    else spans.push([counter, site, 1]);
  }
  return spans;
}
