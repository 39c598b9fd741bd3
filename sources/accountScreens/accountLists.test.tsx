/*
 * Renders the chooser and the menu and presses their controls by label, to check which accounts
 * can be opened and how many confirmations a removal takes. The menu tests share the `onSignOut`
 * mock, so its calls carry over from one to the next unless they are cleared.
 */
import { render, screen } from "@testing-library/react";
import { press } from "@zanvo/zoda/testing/press";
import { expect, test, vi } from "vitest";
import { AccountChooserList } from "./accountChooserList";
import { AccountMenu } from "./accountMenu";

/**
 * The name doubles as the profile id and, with a prefix, as the account id. There is no
 * `updatedAt`, hence "Not used yet" in the labels below.
 */
const profile = (name: string) => ({
  profileId: name,
  accountId: `acct_${name}`,
  accountName: name,
  protection: "pin" as const,
  serverIdentity: "srv_1",
  serverUrl: "https://zanvo.test",
  recoveryConfirmedAt: 1 as number | null,
});
const [ada, bo] = [profile("Ada"), profile("Bo")];

test("accounts of another server can be inspected but not opened", async () => {
  const onChoose = vi.fn();
  render(
    <AccountChooserList
      currentProfiles={[ada]}
      otherProfiles={[bo]}
      onChoose={onChoose}
      onAdd={vi.fn()}
    />,
  );
  expect(screen.queryByText("Bo")).toBeNull();
  await press("Show accounts bound to a different server (1)");
  // Pressing the disabled row must have no effect: the assertion on `onChoose` below accepts a
  // single call, the one for Ada.
  await press(/^Different server account Bo/);
  await press("Open account Ada. #Ada. Not used yet.");
  expect(onChoose.mock.calls).toEqual([[ada]]);

  await press("Details of Ada");
  await press("Details of Bo");
  // The pattern fits the panels of both accounts, and `getByTestId` throws on more than one match.
  // The line thus also proves that opening Bo's details closed Ada's.
  expect(screen.getByTestId(/^account-chooser-details-[AB]/).textContent).toBe(
    "zanvo.test#Bo · Account Bo · Server 1Different server",
  );
});

const onSignOut = vi.fn();
/**
 * Stands in for the callbacks that these tests don't examine.
 */
const other = vi.fn();
const menu = (visible: boolean, confirming: boolean, open = bo) => (
  <AccountMenu
    visible={visible}
    startConfirmingSignOut={confirming}
    activeAccountId={open.accountId}
    profiles={[ada, open]}
    onSignOut={onSignOut}
    onClose={other}
    onChoose={other}
    onManage={other}
    onRecover={other}
    onConnect={other}
    onAdd={other}
    onLock={other}
  />
);

test("removing an account needs a confirmation, which closing the menu discards", async () => {
  const { rerender } = render(menu(true, true));
  expect(screen.getByText(/^Remove Bo from this device\?/)).toBeDefined();
  // Closing and reopening takes the key of the removal part from `true:true` through `false:false`
  // to `true:false`. Each change mounts it afresh, so the confirmation is gone.
  rerender(menu(false, false));
  rerender(menu(true, false));
  expect(screen.getByRole("button", { name: "Zanvo account: Ada" }).textContent).toContain(
    "PIN protected",
  );
  await press("Remove from this device");
  expect(onSignOut).not.toHaveBeenCalled();
  await press("Remove account");
  expect(onSignOut).toHaveBeenCalledWith(bo);
});

test("removing an account whose recovery key was never saved says what is lost, and asks twice", async () => {
  // The test before this one left a call on the shared mock, which would fail the
  // `not.toHaveBeenCalled` check below.
  onSignOut.mockClear();
  const unsaved = { ...bo, recoveryConfirmedAt: null };
  render(menu(true, true, unsaved));
  expect(screen.queryByText(/not affected/)).toBeNull();
  expect(screen.getByText(/never saved the recovery key of Bo/)).toBeDefined();
  await press("Remove anyway");
  // Refusing the second question goes back to the start, not to the first question, so both have
  // to be agreed to again.
  await press("Keep account");
  await press("Remove from this device");
  await press("Remove anyway");
  expect(onSignOut).not.toHaveBeenCalled();
  await press("Lose account");
  expect(onSignOut).toHaveBeenCalledWith(unsaved);
});
