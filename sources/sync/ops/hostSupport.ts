/*
 * Gives access to the default host's session functions and words the error for a feature the host
 * lacks, with `unsupported` wrapping the text of `unsupportedMessage`.
 */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHostSessions } from "@zanvo/zoda/host/hostTypes";

/** The default host's sessions group, resolved anew for every call. */
export function hostSessions(): Partial<ZanvoZodaHostSessions> {
  // A host without the group yields an empty object, so callers need to check only the single
  // function.
  return getDefaultZanvoZodaHost().sessions ?? {};
}

export function unsupportedMessage(feature: string): string {
  return `This Zanvo Zoda host does not support ${feature}.`;
}

export function unsupported(feature: string): Error {
  return new Error(unsupportedMessage(feature));
}
