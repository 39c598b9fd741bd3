/** Restores from S3 and from cloud storage: the panel and the real client against a Cell over HTTP. */
import { fireEvent, render, screen } from "@testing-library/react";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../dev/platform/serve";
import { BackupRestorePanel, type BackupRestorePanelProps } from "./backupRestorePanel";
import { emptyS3BackupTarget } from "./backupTargets";
import { firstRunRestoreClient } from "./firstRunRestoreClient";

/**
 * Repeated to 43 characters, the length that `localBackupServer` requires of a stored proof.
 */
const PROOF = "p".repeat(43);

/** Returns the bodies of the "list" and "apply" requests that carried the proof. */
async function showPanel(props: Partial<BackupRestorePanelProps>, state = "completed") {
  const bodies: Record<string, unknown> = {};
  const cell = await serve([
    {
      async fetch(request) {
        // Shortens the path to a bare action, such as "first-run/list", which also becomes the key
        // in `bodies`.
        const action = new URL(request.url).pathname.replace("/v1/backups/restore/", "");
        if (action === "status/op") return Response.json({ state });
        if (action === "first-run/authorize") return Response.json({ clientProof: PROOF });
        // A request without the proof gets no answer from this handler and is not recorded, so the
        // later comparison of `bodies` also proves that the header was sent.
        if (request.headers.get("X-Zanvo-Backup-Proof") !== PROOF) return null;
        bodies[action] = await request.json();
        // One reply serves both actions: the list schema reads `snapshots`, and the apply schema
        // reads `operationId`.
        return Response.json({ snapshots: [{ id: "s1", createdAt: 0 }], operationId: "op" });
      },
    },
  ]);
  onTestFinished(() => cell.close());
  const restored = deferred();
  render(
    <BackupRestorePanel
      client={firstRunRestoreClient(cell.origin)}
      onBack={vi.fn()}
      onRestored={restored.resolve}
      {...props}
    />,
  );
  type("Host authorization code", "123");
  // The spaces are deliberate, as the requests are expected to carry "key" without them.
  type("Saved recovery key", " key ");
  return { bodies, restored: restored.promise };
}

const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
/**
 * Waits for the control, because the later ones appear only after the Cell has answered over HTTP.
 */
const press = async (testID: string) =>
  fireEvent.click(await screen.findByTestId(`backup-restore-${testID}`, {}, { timeout: 5000 }));

async function choose(dropdown: string, option: string): Promise<void> {
  await press(dropdown);
  fireEvent.click(await screen.findByText(option));
}

/**
 * The bucket, endpoint and access key ID are typed with stray spaces that the request must drop.
 * The secret's spaces must arrive intact.
 */
async function typeS3Target(): Promise<void> {
  await choose("target", "S3-compatible storage");
  type("S3 bucket", " vault ");
  type("S3 endpoint (optional)", "https://s3.example ");
  type("Access key ID", " id ");
  type("Secret access key", " secret ");
}

async function findAndApply(): Promise<void> {
  // The order follows the form: the checkbox exists only after the list has arrived, and Apply is
  // enabled only by the checkbox. No row is pressed, so the test relies on the single snapshot
  // being selected already.
  for (const control of ["list", "confirm", "apply"]) await press(control);
}

const savedS3 = { target: { ...emptyS3BackupTarget, bucket: "kept" }, connectionId: "c0" };
/**
 * Meets the rule of 32 hexadecimal digits, without which the search stays disabled.
 */
const repository = "a".repeat(32);

// Each row gives a title, the panel's props, the steps that fill in the form, and the target
// expected in the requests.
test.each<[string, Partial<BackupRestorePanelProps>, () => Promise<void>, object]>([
  [
    "a typed S3 target",
    {},
    typeS3Target,
    {
      s3: {
        target: expect.objectContaining({ bucket: "vault", endpoint: "https://s3.example" }),
        accessKeyId: "id",
        secretAccessKey: " secret ",
      },
    },
  ],
  ["an S3 target that the Cell keeps", { savedS3 }, async () => undefined, { s3: savedS3 }],
  [
    "a connected storage account",
    { cloudConnections: [{ id: "c1", provider: "dropbox", kind: "oauth2", label: "Work" }] },
    async () => {
      // The provider comes first, since the account picker and the repository field are drawn only
      // for a cloud kind.
      await choose("target", "Dropbox");
      await choose("cloud-connection", "Work");
      type("Repository ID", repository);
    },
    { cloud: { provider: "dropbox", connectionId: "c1", repository } },
  ],
])("%s is listed and restored", async (_source, props, fillIn, target) => {
  const { bodies, restored } = await showPanel(props);
  await fillIn();
  await findAndApply();
  await restored;
  // Listing and applying must name the same target; only the apply request adds the snapshot and
  // the confirmation.
  expect(bodies).toEqual({
    "first-run/list": { ...target, recoveryKey: "key" },
    "first-run/apply": { ...target, recoveryKey: "key", snapshotId: "s1", confirmed: true },
  });
});

test("after a failed restore the S3 keys and the recovery key are gone from the form", async () => {
  await showPanel({}, "failed");
  await typeS3Target();
  await findAndApply();
  await screen.findByText(/did not complete the restore/, {}, { timeout: 5000 });
  // The source form is shown again after the failure, with its secrets emptied.
  for (const label of ["Access key ID", "Secret access key", "Saved recovery key"]) {
    expect(screen.getByLabelText(label)).toHaveProperty("value", "");
  }
  // The bucket is kept exactly as typed, since trimming affects the request and not the form.
  expect(screen.getByLabelText("S3 bucket")).toHaveProperty("value", " vault ");
});
