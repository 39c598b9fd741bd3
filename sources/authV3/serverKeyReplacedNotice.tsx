/*
 * Asks the server for its capabilities whenever the URL changes and shows a warning if they report
 * a replaced key. The report lives in component state, and nothing is rendered until one arrives.
 */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { Notice } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useEffect, useState } from "react";
import type { AuthV3Capabilities } from "./account/capabilities";
import { discoverAuthV3Capabilities } from "./account/capabilityDiscovery";

const CHECK_TIMEOUT_MS = 10_000;

/**
 * The advice depends on whether the server kept its identity: if so, signing in or recovery still
 * works; if not, accounts saved against the old key are lost without a backup.
 */
export function serverKeyReplacedDetail(identityKept: boolean): string {
  const advice = identityKept
    ? "Sign in again, or recover your account with its recovery key."
    : "Accounts saved against the old key cannot be reopened: restore this computer from a backup, or create the account again.";
  return `The stored key could not be read, for example after a Windows account change or a restored backup. Zanvo made a new one and kept the old file. ${advice} Connect your phones again.`;
}

/** Warns when the server reports that it had to replace its key. A failed check shows nothing. */
export function ServerKeyReplacedNotice({
  serverUrl,
}: {
  readonly serverUrl: string;
}): ReactElement | null {
  const [report, setReport] = useState<AuthV3Capabilities["serverKeyReplaced"]>();

  useEffect(() => {
    const check = new AbortController();
    const { signal } = check;
    quietly(async () => {
      const capabilities = await discoverAuthV3Capabilities(serverUrl, undefined, undefined, {
        timeoutMs: CHECK_TIMEOUT_MS,
        signal,
      });
      // A response for a previous URL may still arrive after the abort and must not overwrite the
      // current state.
      if (!signal.aborted) setReport(capabilities.serverKeyReplaced);
    });
    return () => {
      check.abort();
      // Clears the old server's warning at once, without waiting for the new server's answer.
      setReport(undefined);
    };
  }, [serverUrl]);

  if (!report) return null;
  return (
    <Notice
      tone="warning"
      testID="server-key-replaced"
      title="This computer’s server key was replaced"
      detail={serverKeyReplacedDetail(report.identityKept)}
    />
  );
}
