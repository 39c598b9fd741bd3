/**
 * What the rows of a transcript know of its reader. The list keeps it, since a row leaves the page when
 * the reader scrolls on and is built anew when calls are grouped.
 */
import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { createContext, useContext, useState } from "react";
import { useAgentTranscriptReaderIntent } from "./readerIntent";

/** The disclosures that the reader has opened or shut, by the message that they belong to. */
export class AgentOpenedParts {
  private readonly parts = new Map<string, Map<string, boolean>>();

  /** Undefined for what the reader never touched. */
  get(owner: string, part: string): boolean | undefined {
    return this.parts.get(owner)?.get(part);
  }

  set(owner: string, part: string, isOpen: boolean): void {
    this.parts.set(owner, new Map(this.parts.get(owner)).set(part, isOpen));
  }

  hasOpen(owner: string): boolean {
    return [...(this.parts.get(owner)?.values() ?? [])].includes(true);
  }
}

export interface TranscriptReader {
  readonly isFollowing: Store<boolean>;
  readonly openedParts: AgentOpenedParts;
}

export const TranscriptReaderContext = createContext<TranscriptReader | null>(null);

/** The id of the message whose disclosures are below it. Without one, they forget with their row. */
export const AgentDisclosureOwner = createContext<string | null>(null);

export function useAgentOpenedParts(): AgentOpenedParts | undefined {
  return useContext(TranscriptReaderContext)?.openedParts;
}

const FOLLOWING = createStore(true);

/** True outside any list. */
export function useAgentTranscriptIsFollowing(): boolean {
  return useStore(useContext(TranscriptReaderContext)?.isFollowing ?? FOLLOWING);
}

export interface AgentDisclosureState {
  readonly isOpen: boolean;
  /** The reader's press. Opening stops the list from following, which would scroll the content away. */
  readonly toggle: () => void;
  /** Opens or shuts it without the reader. */
  readonly setOpen: (isOpen: boolean) => void;
}

/** `part` tells the disclosures of one message apart. */
export function useAgentDisclosure(startsOpen = false, part = ""): AgentDisclosureState {
  const openedParts = useAgentOpenedParts();
  const owner = useContext(AgentDisclosureOwner);
  const signalReaderIntent = useAgentTranscriptReaderIntent();
  const [isOpen, setOpen] = useState(
    () => (owner === null ? undefined : openedParts?.get(owner, part)) ?? startsOpen,
  );
  function toggle(): void {
    if (!isOpen) signalReaderIntent();
    if (owner !== null) openedParts?.set(owner, part, !isOpen);
    setOpen(!isOpen);
  }
  return { isOpen, toggle, setOpen };
}
