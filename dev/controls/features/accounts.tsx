/*
 * Shows the account list, the account menu, a status screen and the restore panels with made-up
 * profiles and backups. The restore panel talks to a client whose methods answer from memory, so
 * its steps can be followed without a server. The menu opens from a button, and its actions just
 * close it again. The S3 fields are controlled, so Held keeps their target while it is edited.
 */
import { AccountChooserList } from "@zanvo/zoda/accountScreens/accountChooserList";
import { AccountMenu, type RemovableProfile } from "@zanvo/zoda/accountScreens/accountMenu";
import { StatusScreen } from "@zanvo/zoda/accountScreens/statusScreen";
import { BackupRestorePanel } from "@zanvo/zoda/backupRestore/backupRestorePanel";
import { emptyS3BackupTarget, type S3BackupTarget } from "@zanvo/zoda/backupRestore/backupTargets";
import type { FirstRunRestoreClient } from "@zanvo/zoda/backupRestore/firstRunRestoreClient";
import { S3BackupTargetFields } from "@zanvo/zoda/backupRestore/s3Fields";
import { type ControlFamily, Held, opener, press } from "../family";

/**
 * The account id contains the length of the name: "River Stone" gives acct_11f3c9a1b and "Work"
 * gives acct_4f3c9a1b. Two names of equal length would share an id, so give new samples a
 * different length.
 */
const account = (accountName: string, serverUrl: string): RemovableProfile => ({
  profileId: accountName,
  accountId: `acct_${accountName.length}f3c9a1b`,
  accountName,
  protection: "pin",
  serverIdentity: "srv_91b04e77",
  serverUrl,
  recoveryConfirmedAt: null,
});
const profiles = [
  account("River Stone", "http://127.0.0.1:13040"),
  account("Work", "http://127.0.0.1:13040"),
];

const restoreClient: FirstRunRestoreClient = {
  authorize: async () => undefined,
  // Lists the newest backup first. The day is placed after a literal zero, so it must stay a
  // single digit.
  list: async () => ({
    snapshots: [3, 2, 1].map((day) => ({
      id: String(day),
      createdAt: `2026-10-0${day}T02:00:00Z`,
    })),
  }),
  apply: async () => ({ operationId: "sample" }),
  // Applying a backup is accepted, but its outcome is a failure, so onRestored is not what this
  // sample demonstrates.
  outcome: async () => ({ state: "failed" }),
};

/**
 * Starts from the empty target so that the fields not named here keep their defaults.
 */
const s3Target: S3BackupTarget = {
  ...emptyS3BackupTarget,
  bucket: "river-backups",
  encryption: "sse-kms:alias/backups",
};

export const accounts: ControlFamily = {
  title: "Accounts and restore",
  width: 440,
  states: {
    Chooser: (
      <AccountChooserList
        currentProfiles={profiles}
        otherProfiles={[account("Studio", "https://zanvo.example")]}
        onChoose={press}
        onAdd={press}
      />
    ),
    Menu: opener("Account menu", (close) => (
      <AccountMenu
        visible
        profiles={profiles}
        activeAccountId={profiles[0]?.accountId ?? ""}
        onClose={close}
        onChoose={close}
        onManage={close}
        onRecover={close}
        onConnect={close}
        onAdd={close}
        onLock={close}
        onSignOut={close}
      />
    )),
    "Status screen": (
      <StatusScreen
        icon="server"
        title="Server isn’t available"
        detail="Your entries stay on this screen."
        primary={{ label: "Check now", onPress: press }}
        secondary={{ label: "Return to accounts", onPress: press }}
        details="ECONNREFUSED 127.0.0.1:13040"
        quiet="Next check in 0:03"
      />
    ),
    "Restore from a backup": (
      <BackupRestorePanel
        client={restoreClient}
        cloudConnections={[]}
        initialFolder="/backups"
        onBack={press}
        onRestored={press}
      />
    ),
    "S3 target with write options": (
      <Held initial={s3Target}>
        {(target, change) => (
          <S3BackupTargetFields writeOptions testID="s3" target={target} onChange={change} />
        )}
      </Held>
    ),
  },
};
