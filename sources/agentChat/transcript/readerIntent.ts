import { createContext, useContext } from "react";

function ignoreReaderIntent(): void {}

export const AgentTranscriptReaderIntentProvider = createContext(ignoreReaderIntent);

/** A row calls the returned function to stop its list from following new output. */
export function useAgentTranscriptReaderIntent(): () => void {
  return useContext(AgentTranscriptReaderIntentProvider);
}
