/*
 * Draws a two-step restore form over the single state object that `useBackupRestore` returns.
 * While `restore.choice` is null the form asks for the source and the recovery key, plus a host
 * code where one is needed; once a choice exists it lists the snapshots and asks for confirmation.
 * Both steps receive the same props and the same `restore`, and they send edits back as whole
 * replacement objects through `setSource` and `setChoice`. Setting the choice to null leads back
 * to the first step.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import {
  Button,
  Checkbox,
  EmptyLine,
  ListRow,
  Notice,
  TextAction,
} from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { withTargetKind } from "./backupSource";
import type { BackupSnapshot } from "./firstRunRestoreClient";
import { S3BackupTargetFields, S3StaticKeyFields } from "./s3Fields";
import { BackupStorageConnectionChoice, BackupTargetChoice } from "./targetChoices";
import {
  type BackupRestore,
  type BackupRestoreOptions,
  type SnapshotChoice,
  useBackupRestore,
} from "./useBackupRestore";
import { VerbatimField } from "./verbatimField";

export interface BackupRestorePanelProps extends BackupRestoreOptions {
  /**
   * This flag and the next are handed to the connection picker, so they show only while a cloud
   * provider is the chosen kind.
   */
  readonly loadingConnections?: boolean;
  readonly failedConnections?: boolean;
  /**
   * Reachable only while nothing is busy, because the panel removes its Back action during a
   * request.
   */
  readonly onBack: () => void;
}

interface StepProps {
  readonly panel: BackupRestorePanelProps;
  readonly restore: BackupRestore;
}

/** Asks where the backup is, then which of its snapshots to restore. */
export function BackupRestorePanel(panel: BackupRestorePanelProps): ReactElement {
  // The panel's props extend the hook's options, so they are passed on whole.
  const restore = useBackupRestore(panel);
  return (
    <View testID="backup-restore-panel" style={styles.panel}>
      {restore.error ? <Notice tone="danger" title={restore.error} /> : null}
      {restore.choice ? (
        <SnapshotStep panel={panel} restore={restore} choice={restore.choice} />
      ) : (
        <SourceStep panel={panel} restore={restore} />
      )}
      {!restore.busy && <TextAction label="Back" onPress={panel.onBack} />}
    </View>
  );
}

/**
 * S3 needs either a target that is already saved or a client that has `authorize`. The test is for
 * the method's presence; nothing is called here.
 */
const offersS3 = ({ savedS3, client }: BackupRestorePanelProps): boolean =>
  Boolean(savedS3 || client.authorize);
/**
 * An empty connection list still counts, because `[]` is not undefined: the choice of target then
 * appears with cloud storage allowed, although there is no account to pick yet.
 */
const offersRemoteTargets = (panel: BackupRestorePanelProps): boolean =>
  offersS3(panel) || panel.cloudConnections !== undefined;

/**
 * When only a folder is possible the choice of target is left out, and `TargetFields` follows
 * `source.kind` as it stands. A change of kind goes through `withTargetKind` instead of a plain
 * spread, because the S3 keys and cloud IDs of the former kind must not stay in the form.
 */
function SourceStep({ panel, restore }: StepProps): ReactElement {
  const { source, busy } = restore;
  return (
    <>
      {restore.needsHostCode && (
        <>
          <ControlText>
            Run zanvo backup authorize on this host and enter the one-time code.
          </ControlText>
          <VerbatimField
            secureTextEntry
            label="Host authorization code"
            testID="backup-restore-host-code"
            value={restore.hostCode}
            onChangeText={restore.setHostCode}
          />
        </>
      )}
      {offersRemoteTargets(panel) && (
        <BackupTargetChoice
          testID="backup-restore-target"
          value={source.kind}
          disabled={busy !== null}
          allowOAuth={panel.cloudConnections !== undefined}
          allowS3={offersS3(panel)}
          onChange={(kind) => restore.setSource(withTargetKind(source, kind, panel))}
        />
      )}
      <TargetFields panel={panel} restore={restore} />
      <VerbatimField
        secureTextEntry
        label="Saved recovery key"
        testID="backup-restore-key"
        value={restore.recoveryKey}
        onChangeText={restore.setRecoveryKey}
      />
      <Button
        variant="primary"
        size="sm"
        testID="backup-restore-list"
        label={busy === "finding" ? "Opening backup…" : "Find backups"}
        disabled={!restore.canFind}
        onPress={restore.findBackups}
      />
    </>
  );
}

/**
 * Shows the inputs for the current kind only. Each edit spreads `source` and replaces one field,
 * so what was typed into the others is kept.
 */
function TargetFields({ panel, restore: { source, setSource, busy } }: StepProps): ReactElement {
  const disabled = busy !== null;
  if (source.kind === "folder") {
    return (
      <VerbatimField
        label="Backup folder"
        testID="backup-restore-folder"
        value={source.folder}
        onChangeText={(folder) => setSource({ ...source, folder })}
      />
    );
  }
  // With the folder handled above, a kind other than "s3" can only be a cloud provider. That
  // narrowing is what lets `source.kind` be passed as `provider`.
  if (source.kind !== "s3") {
    return (
      <>
        <BackupStorageConnectionChoice
          testID="backup-restore-cloud-connection"
          provider={source.kind}
          connections={panel.cloudConnections ?? []}
          value={source.connectionId}
          disabled={disabled}
          loading={panel.loadingConnections}
          failed={panel.failedConnections}
          onChange={(connectionId) => setSource({ ...source, connectionId })}
        />
        <VerbatimField
          label="Repository ID"
          placeholder="Folder name inside Zanvo/backups"
          testID="backup-restore-repository"
          value={source.repository}
          editable={!disabled}
          onChangeText={(repository) => setSource({ ...source, repository })}
        />
      </>
    );
  }
  // A saved target is displayed, not edited, since `remoteTargetOf` sends it in place of the
  // form's S3 fields. Bucket "kept" with prefix "home" reads "kept/home"; without a prefix it
  // reads "kept".
  if (panel.savedS3) {
    const { bucket, prefix } = panel.savedS3.target;
    return <ControlText>{prefix ? `${bucket}/${prefix}` : bucket}</ControlText>;
  }
  // Both groups can share one test ID because each adds its own suffixes, such as `-bucket` and
  // `-access-key`.
  return (
    <>
      <S3BackupTargetFields
        testID="backup-restore-s3"
        target={source.s3Target}
        disabled={disabled}
        onChange={(s3Target) => setSource({ ...source, s3Target })}
      />
      <S3StaticKeyFields
        testID="backup-restore-s3"
        value={source.s3Key}
        disabled={disabled}
        onChange={(s3Key) => setSource({ ...source, s3Key })}
      />
    </>
  );
}

/**
 * `choice` comes as a separate prop because the parent has already ruled out null, which the type
 * of `restore` does not record. The confirmation and the Apply button appear only once a snapshot
 * is selected.
 */
function SnapshotStep({
  panel,
  restore,
  choice,
}: StepProps & { readonly choice: SnapshotChoice }): ReactElement {
  const { busy, setChoice } = restore;
  // Any busy state counts. It disables the rows, the checkbox and the button and hides the way
  // back to the source, so this step cannot alter the choice while a request runs.
  const isBusy = busy !== null;
  // Pressing a row also clears `confirmed`, so that consent given for one snapshot does not carry
  // over to another: tick the box for s1, press s2, and Apply stays disabled until the box is
  // ticked again.
  return (
    <>
      {choice.snapshots.length === 0 ? (
        <EmptyLine>
          {restore.source.kind === "folder"
            ? "No snapshots in this folder."
            : "No snapshots in this backup target."}
        </EmptyLine>
      ) : (
        <ScrollView testID="backup-restore-snapshot" nestedScrollEnabled style={styles.snapshots}>
          {choice.snapshots.map((snapshot) => (
            <ListRow
              dense
              key={snapshot.id}
              title={snapshotTitle(snapshot)}
              selected={snapshot.id === choice.selectedId}
              disabled={isBusy}
              onPress={() => setChoice({ ...choice, selectedId: snapshot.id, confirmed: false })}
            />
          ))}
        </ScrollView>
      )}
      {choice.selectedId !== undefined && (
        <>
          <ControlText>
            Zanvo will restart. Your current home will be kept alongside the restored home.
          </ControlText>
          <Checkbox
            label="Restore the selected snapshot"
            testID="backup-restore-confirm"
            checked={choice.confirmed}
            disabled={isBusy}
            onPress={() => setChoice({ ...choice, confirmed: !choice.confirmed })}
          />
          <Button
            variant="primary"
            size="sm"
            testID="backup-restore-apply"
            label={busy === "applying" ? "Restoring…" : "Apply restore"}
            disabled={isBusy || !choice.confirmed}
            onPress={restore.applyRestore}
          />
        </>
      )}
      {!isBusy && (
        <TextAction
          label={offersRemoteTargets(panel) ? "Change backup source" : "Change backup folder"}
          onPress={() => setChoice(null)}
        />
      )}
    </>
  );
}

/**
 * Accepts date text or a number of milliseconds since 1970, the two forms that `createdAt` can
 * take.
 */
function snapshotTitle({ id, createdAt }: BackupSnapshot): string {
  const date = new Date(createdAt);
  // Text that is no date is shown as it came, so "soon" stays "soon". If it is empty, which is
  // what the client substitutes for an unusable `createdAt`, the ID serves as the title.
  if (Number.isNaN(date.getTime())) return String(createdAt) || id;
  // An undefined locale means the default one of the device.
  return date.toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}

/**
 * The height limit makes a long list scroll inside the panel, and `flexGrow: 0` stops a short one
 * from stretching to fill spare space.
 */
const styles = StyleSheet.create({
  panel: { alignSelf: "stretch", gap: SPACING.md },
  snapshots: { maxHeight: 180, flexGrow: 0 },
});
