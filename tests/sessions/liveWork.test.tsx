/** The task panel and the live-work sidebar on a real host, against the local platform. */
import { configure, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import {
  BackgroundTaskPanel,
  bindBackgroundTaskScope,
  useBackgroundTaskSnapshot,
} from "@zanvo/zoda/liveActivity/tasks/backgroundTasksIndex";
import { IntelligenceLiveWorkSidebar } from "@zanvo/zoda/liveActivity/tasks/liveWorkSidebar";
import { SuiteTasksProvider } from "@zanvo/zoda/liveActivity/tasks/suiteTasksProvider";
import { aimAt } from "@zanvo/zoda/testing/aimAt";
import { expect, onTestFinished, test, vi } from "vitest";
import { addSampleWork } from "../../dev/platform/tasks/sampleWork";
import { createClient, openPlatform, PATIENCE_MS } from "./testing/testClient";

// Testing Library's find and wait helpers get the same patience as the other waits, in place of
// their shorter default.
configure({ asyncUtilTimeout: PATIENCE_MS });
vi.setConfig({ testTimeout: 2 * PATIENCE_MS });

const button = (name: string) => screen.findByRole("button", { name });
/**
 * The button is looked up again for the click, because aiming at it may re-render the list and
 * replace the element that was found first.
 */
async function press(name: string): Promise<void> {
  await aimAt(await button(name));
  fireEvent.click(await button(name));
}
const textGone = (text: string) => waitFor(() => expect(screen.queryByText(text)).toBeNull());

/**
 * A component of its own, because the snapshot hook has to run inside the host provider that
 * openSampleWork renders.
 */
function Panel() {
  return <BackgroundTaskPanel tasks={useBackgroundTaskSnapshot().tasks} />;
}

/**
 * Puts the sample work on the account first, then binds the task scope and renders, and opens the
 * client last. The panel and the sidebar therefore start without data and have to pick it up once
 * the connection is there.
 */
async function openSampleWork() {
  const account = await (await openPlatform()).createAccount();
  addSampleWork(account);
  const client = createClient(account);
  const onOpen = vi.fn();
  onTestFinished(bindBackgroundTaskScope(client.host));
  render(
    <ZanvoZodaHostProvider host={client.host}>
      <Panel />
      <SuiteTasksProvider
        projects={[account.workspaces.project]}
        accountId={account.accountId}
        enabled
      >
        <IntelligenceLiveWorkSidebar projectId={null} onOpen={onOpen} />
      </SuiteTasksProvider>
    </ZanvoZodaHostProvider>,
  );
  await client.open();
  return { account, onOpen };
}

test("the panel lists, cancels, retries and deletes tasks", async () => {
  const { account } = await openSampleWork();
  // Reads the tasks from the account rather than the screen, as title to state, so a button must
  // have changed the server too. Titles need to be unique, since a later duplicate would overwrite
  // an earlier one.
  const statesOnServer = () =>
    Object.fromEntries(account.tasks.list().map(({ title, state }) => [title, state]));
  await screen.findByText("3 / 10 files");

  await press("Stop Index the repository");
  await screen.findByText("Stopped");
  await press("Retry Run the tests");
  // A Stop button in place of Retry shows that the task runs again, so the state compared below is
  // no longer in transition.
  await button("Stop Run the tests");
  await press("Delete Install dependencies");
  await textGone("Install dependencies");
  // toEqual compares the whole object, so the deleted "Install dependencies" must be missing here.
  expect(statesOnServer()).toEqual({
    "Index the repository": "cancelled",
    "Summarize the README": "queued",
    "Run the tests": "running",
  });

  await press("Clear finished background task records");
  await textGone("Recent");
  // The cancelled task counts as finished, so clearing removes its record on the server as well.
  expect(statesOnServer()).not.toHaveProperty("Index the repository");

  // Adding and removing the task directly on the account bypasses the panel, so both changes can
  // reach the screen only as updates from the server.
  const { id } = account.tasks.add({ title: "Started elsewhere", state: "succeeded" });
  await screen.findByText("Started elsewhere");
  account.tasks.remove(id);
  await textGone("Started elsewhere");
});

test("the sidebar shows a project's running work and follows its changes", async () => {
  const { account, onOpen } = await openSampleWork();
  await screen.findByText("running · 2 tasks · 1/3 todos · Sample project");
  await press("Expand First release");
  fireEvent.click(await screen.findByText("Personal greeting"));
  await press("Expand Greet the user by name");
  await press("Open Greet the user by name todo Add a test");
  expect(onOpen.mock.calls).toEqual([["greet-by-name", account.workspaces.project.id]]);

  account.projectWork.putItem({
    id: "usage",
    kind: "task",
    title: "Document the usage",
    status: "waiting_for_user",
  });
  await screen.findByText("waiting for user · Sample project");
});
