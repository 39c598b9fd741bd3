/*
 * Drives the backup and restore panel through its labels and test ids, with a mocked client and
 * fake timers. `showPanel` renders it with both secrets filled in, and `apply` walks from listing
 * to a started restore. The tests then change single client replies to cover polling, repeated
 * presses, refused requests and leaving the panel. The last test checks the backup source
 * functions without rendering.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { registerAppDeepLinkNavigator } from "@zanvo/zoda/zoda/deepLinks";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { BackupRestorePanel, type BackupRestorePanelProps } from "./backupRestorePanel";
import {
  type BackupSource,
  initialBackupSource,
  isBackupSourceComplete,
  remoteTargetOf,
  withTargetKind,
} from "./backupSource";
import { emptyS3BackupTarget } from "./backupTargets";
import { RestoreRequestError } from "./firstRunRestoreClient";

beforeEach(() => {
  // Lets the tests pass polling delays and the two-minute deadline at once.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
/**
 * The async `act` also lets the promises started by the click settle before the test goes on.
 */
const press = (testID: string) =>
  act(async () => fireEvent.click(screen.getByTestId(`backup-restore-${testID}`)));
const wait = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

/**
 * By default each client call succeeds, but the restore stays "running", so a test must supply its
 * own ending. The folder, code and key are padded with spaces to show that the panel trims them.
 * Props come last and can override the defaults.
 */
function showPanel(props: Partial<BackupRestorePanelProps> = {}) {
  const client = {
    authorize: vi.fn(async () => undefined),
    list: vi.fn(async () => ({
      snapshots: [
        { id: "s1", createdAt: "last Tuesday" },
        { id: "s2", createdAt: "2026-01-02T03:04:05Z" },
      ],
    })),
    apply: vi.fn(async () => ({ operationId: "op" })),
    outcome: vi.fn(async () => ({ state: "running" })),
  };
  const onRestored = vi.fn();
  const { unmount } = render(
    <BackupRestorePanel
      client={client}
      initialFolder=" /backups "
      onBack={vi.fn()}
      onRestored={onRestored}
      {...props}
    />,
  );
  type("Host authorization code", " 123 ");
  type("Saved recovery key", " key ");
  return { client, onRestored, unmount };
}

async function apply(): Promise<void> {
  // The order matters: a snapshot must be listed and confirmed before it can be applied.
  for (const control of ["list", "confirm", "apply"]) await press(control);
}

test("a confirmed snapshot is applied, and failed status reads are tolerated while the Cell restarts", async () => {
  const { client, onRestored } = showPanel({ initialSnapshot: "s2" });
  // The first status read happens as soon as the restore starts and is rejected; the next, within
  // a second, reports completion.
  client.outcome
    .mockRejectedValueOnce(new Error("Restarting."))
    .mockResolvedValueOnce({ state: "completed" });
  await apply();
  // This text is not a parseable date, so it has to be shown as it is.
  expect(screen.getByRole("button", { name: "last Tuesday" })).toBeDefined();
  expect(client.authorize).toHaveBeenCalledWith("123");
  // The last argument is undefined because no remote target was chosen.
  expect(client.apply).toHaveBeenCalledWith("/backups", "key", "s2", undefined);
  await wait(1000);
  expect(onRestored).toHaveBeenCalledOnce();
});

test("a restore whose status never arrives fails at the deadline and asks for the key again", async () => {
  const { client } = showPanel();
  // The read never settles, so the deadline has to work without waiting for it.
  client.outcome.mockReturnValue(new Promise(() => undefined));
  await apply();
  await wait(120_000);
  expect(screen.getByText(/did not complete the restore/)).toBeDefined();
  expect(screen.getByLabelText("Saved recovery key")).toHaveProperty("value", "");
});

test("secrets are masked and kept from the spell checker", async () => {
  showPanel();
  await press("target");
  // The secret access key field is there only for this kind of target.
  fireEvent.click(screen.getByText("S3-compatible storage"));
  for (const label of ["Host authorization code", "Saved recovery key", "Secret access key"]) {
    const field = screen.getByLabelText(label);
    expect([field.getAttribute("type"), field.getAttribute("spellcheck")]).toEqual([
      "password",
      "false",
    ]);
  }
});

test("choosing another snapshot needs a new confirmation", async () => {
  const { client } = showPanel({ initialSnapshot: "s2" });
  await press("list");
  await press("confirm");
  // The confirmation was given for "s2"; this switches to "s1".
  fireEvent.click(screen.getByRole("button", { name: "last Tuesday" }));
  await press("apply");
  expect(client.apply).not.toHaveBeenCalled();
});

test("a one-time code is not spent twice by a second press", async () => {
  const { client } = showPanel();
  // Keeps the first authorization pending while the second press arrives.
  client.authorize.mockReturnValue(new Promise(() => undefined));
  await press("list");
  await press("list");
  expect(client.authorize).toHaveBeenCalledOnce();
});

test("a running restore can be neither started again nor left", async () => {
  const { client } = showPanel();
  await apply();
  await press("apply");
  expect(client.apply).toHaveBeenCalledOnce();
  // The pattern is anchored, so only the exact labels of the two ways out would match.
  expect(screen.queryByText(/^(Back|Change backup source)$/)).toBeNull();
});

test("polling ends with the panel", async () => {
  const { client, onRestored, unmount } = showPanel();
  await apply();
  unmount();
  // If polling went on, the next read would report completion and call `onRestored`. The single
  // call counted below is the one made when the restore started.
  client.outcome.mockResolvedValue({ state: "completed" });
  await wait(5000);
  expect(client.outcome).toHaveBeenCalledOnce();
  expect(onRestored).not.toHaveBeenCalled();
});

test("a 403 asks for the host code again, and a known code explains a refused restore", async () => {
  const { client } = showPanel();
  // Both rejections apply once, so the second listing succeeds and the flow gets as far as the
  // refused restore.
  client.list.mockRejectedValueOnce(new RestoreRequestError(403));
  client.apply.mockRejectedValueOnce(
    new RestoreRequestError(409, "pinned_backup_package_unavailable"),
  );
  await press("list");
  expect(screen.getByLabelText("Host authorization code")).toHaveProperty("value", "");
  // The refused code was cleared, so listing needs a new one.
  type("Host authorization code", "456");
  await apply();
  expect(client.authorize).toHaveBeenLastCalledWith("456");
  expect(screen.getByText(/The catalog no longer offers/)).toBeDefined();
});

test("a cloud backup needs a lower-case repository id", async () => {
  const initialCloud = {
    provider: "onedrive",
    connectionId: "c",
    repository: "A".repeat(32),
  } as const;
  const { client } = showPanel({
    initialCloud,
    cloudConnections: [{ id: "c", provider: "onedrive", kind: "oauth2" }],
  });
  // The repository id is 32 upper-case letters here, so this press must send nothing. The single
  // call expected below comes from the second press.
  await press("list");
  // The leading space must be gone from the request.
  type("Repository ID", ` ${"a".repeat(32)}`);
  await press("list");
  expect(client.list).toHaveBeenCalledExactlyOnceWith("/backups", "key", {
    cloud: { ...initialCloud, repository: "a".repeat(32) },
  });
});

test("an expired storage account links to its own sign-in", async () => {
  const navigate = vi.fn();
  // Registering returns a function that undoes it, which keeps the navigator out of later tests.
  onTestFinished(registerAppDeepLinkNavigator(navigate));
  showPanel({
    initialCloud: { provider: "dropbox", connectionId: "c1", repository: "" },
    cloudConnections: [
      { id: "c1", provider: "dropbox", kind: "oauth2", health: { status: "error" } },
    ],
  });
  await act(async () => fireEvent.click(screen.getByRole("link", { name: "Sign in again" })));
  expect(navigate).toHaveBeenCalledWith("/manager/connected-services?connection=c1");
});

// Spaces and outer slashes go, so " //a/b// " becomes "a/b", and a blank endpoint becomes null. A
// secret key of one space is kept and counts as filled in.
test("an S3 target is trimmed except for its secret", () => {
  const source: BackupSource = {
    ...initialBackupSource({}),
    kind: "s3",
    s3Target: { ...emptyS3BackupTarget, bucket: " b ", prefix: " //a/b// ", endpoint: " " },
    s3Key: { accessKeyId: " id ", secretAccessKey: " " },
  };
  expect(isBackupSourceComplete(source, {})).toBe(true);
  expect(remoteTargetOf(source, {})).toMatchObject({
    s3: {
      target: { bucket: "b", prefix: "a/b", endpoint: null },
      accessKeyId: "id",
      secretAccessKey: " ",
    },
  });
  // Choosing a kind again, even the same one, leaves the source incomplete.
  expect(isBackupSourceComplete(withTargetKind(source, "s3", {}), {})).toBe(false);
});
