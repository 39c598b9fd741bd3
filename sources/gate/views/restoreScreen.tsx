/*
 * Lets a person fill a server from a backup, and tells the entry step whether that can be offered.
 * The screen creates one restore client and loads the panel on demand, with a loading state or the
 * failure in its place until then. The separate availability hook asks the server and withholds
 * its answer while it is disabled.
 */
import {
  type ApplicationLabel,
  AuthPageHeader,
  AuthV3SetupSurface,
} from "@zanvo/zoda/accountScreens/setupSurface";
import { useStepBack } from "@zanvo/zoda/accountScreens/useStepBack";
import type { BackupRestorePanel } from "@zanvo/zoda/backupRestore/backupRestorePanel";
import {
  firstRunRestoreAvailable,
  firstRunRestoreClient,
} from "@zanvo/zoda/backupRestore/firstRunRestoreClient";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { loadPart } from "@zanvo/zoda/platform/browser/loadPart";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { LoadingState, Notice, TextAction } from "@zanvo/zoda/ui/controls/uiKit";
import { type ReactElement, useEffect, useState } from "react";

export interface RestoreScreenProps {
  readonly serverUrl: string;
  readonly application: ApplicationLabel;
  readonly onBack: () => void;
}

/**
 * Both fields are absent while the panel loads. Each outcome replaces the whole object, so a panel
 * and a failure are never set together.
 */
interface PanelPart {
  readonly Panel?: typeof BackupRestorePanel;
  readonly failure?: string;
}

/** Restores a fresh local server from a backup, then reloads the page to find the restored accounts. */
export function RestoreScreen({
  serverUrl,
  application,
  onBack,
}: RestoreScreenProps): ReactElement {
  useStepBack(onBack);
  // The initializer runs on the first render only, so the panel keeps the same client; a later
  // change of serverUrl does not make a new one.
  const [client] = useState(() => firstRunRestoreClient(serverUrl));
  const [{ Panel, failure }, setPart] = useState<PanelPart>({});
  useEffect(() => {
    // Few people need the panel, so the scripts before the gate do without it.
    loadPart("backup", () => import("@zanvo/zoda/backupRestore/backupRestorePanel")).then(
      ({ BackupRestorePanel }) => setPart({ Panel: BackupRestorePanel }),
      (error) => setPart({ failure: messageOf(error) }),
    );
  }, []);
  return (
    <AuthV3SetupSurface {...application}>
      <AuthPageHeader
        icon="cloud-download-alt"
        title="Restore from backup"
        subtitle="Open an encrypted Cell backup."
      />
      {Panel ? (
        <Panel client={client} onBack={onBack} onRestored={() => pageWindow()?.location.reload()} />
      ) : (
        <>
          {failure ? <Notice tone="danger" title={failure} /> : <LoadingState />}
          <TextAction label="Back" onPress={onBack} />
        </>
      )}
    </AuthV3SetupSurface>
  );
}

/** Whether the server offers a first-run restore. Only a server on this computer is asked. */
export function useRestoreAvailable(serverUrl: string, enabled: boolean): boolean {
  const [available, setAvailable] = useState(false);
  useEffect(() => {
    if (!enabled) return;
    const question = new AbortController();
    void firstRunRestoreAvailable(serverUrl, question.signal).then((isAvailable) => {
      // The cleanup below aborts the question when the server changes or the component goes away.
      // A late answer for the former server is then dropped here and cannot replace the newer one.
      if (!question.signal.aborted) setAvailable(isAvailable);
    });
    return () => question.abort();
  }, [serverUrl, enabled]);
  // The state keeps its last answer when `enabled` turns false, so the flag is applied again here
  // to hide an earlier yes at once.
  return enabled && available;
}
