/*
 * Renders each family of the control gallery, opens its folds, presses its answer buttons where a
 * selector is given, and expects faultsOnPhones to report nothing. The folds come first, so the
 * layout is judged with their content on the page.
 */
import { act, render } from "@testing-library/react";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import { ScrollView } from "react-native";
import { expect, test } from "vitest";
import { chatParts } from "../../../dev/controls/chat/chatParts";
import { chatTranscripts } from "../../../dev/controls/chat/chatTranscripts";
import { permissionRequests } from "../../../dev/controls/chat/permissionRequests";
import { toolCalls } from "../../../dev/controls/chat/toolCalls";
import { FamilySection } from "../../../dev/controls/family";

const NESTED_FOLDS = 3;

/**
 * The selector is looked up anew on each call, but the list it yields is static, so toggles that
 * appear during the presses wait for the next call.
 */
async function pressAll(selector: string): Promise<void> {
  await act(async () => {
    for (const element of document.querySelectorAll<HTMLElement>(selector)) element.click();
  });
}

test.each([
  [chatTranscripts.title, chatTranscripts, '[data-testid="deny-with-reason"]'],
  [chatParts.title, chatParts, null],
  [toolCalls.title, toolCalls, null],
  [permissionRequests.title, permissionRequests, '[data-testid="allow"]'],
])(
  "%s can be read and pressed on a phone with everything unfolded",
  async (_, family, button) => {
    render(
      <ScrollView contentContainerStyle={{ padding: 16 }}>
        <FamilySection {...family} />
      </ScrollView>,
    );
    for (let depth = 0; depth < NESTED_FOLDS; depth += 1) await pressAll('[aria-expanded="false"]');
    // Guards against an empty pass: with no open fold and no Allow button, the check below would
    // say little.
    expect(document.querySelector('[aria-expanded="true"], [data-testid="allow"]')).not.toBeNull();
    if (button) await pressAll(button);
    expect(await faultsOnPhones()).toEqual([]);
  },
  60_000,
);
