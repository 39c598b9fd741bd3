/*
 * Lays the composer out at phone size and expects `faultsOnPhones` to find nothing. The first test
 * covers the whole catalogue of states at once, the second drives one live session through the
 * harness until its queue, failure notice and model picker have all been shown.
 */
import { act, render, screen } from "@testing-library/react";
import { typeMessage } from "@zanvo/zoda/agentChat/composer/testing/composerScreen";
import { faultsOnPhones } from "@zanvo/zoda/testing/phoneLayout/phoneWindow";
import { press } from "@zanvo/zoda/testing/press";
import { ScrollView } from "react-native";
import { expect, test } from "vitest";
import { composers } from "../../../dev/controls/chat/composers";
import { FamilySection } from "../../../dev/controls/family";
import { createComposerHarness } from "./testing/composerHarness";

const SLOW_LAYOUT_MS = 60_000;

test(
  "every state of the composer can be read and pressed on a phone",
  async () => {
    render(
      <ScrollView contentContainerStyle={{ padding: 16 }}>
        <FamilySection {...composers} />
      </ScrollView>,
    );
    expect(await faultsOnPhones()).toEqual([]);
  },
  SLOW_LAYOUT_MS,
);

test(
  "so can a session's queue, its failure notice and its model picker",
  async () => {
    // With every send refused and a turn running, "Queue instead" fills the queue, and "Send
    // message" then leaves its failure notice.
    const sendMessage = () => Promise.reject(new Error("The computer did not respond in time."));
    const harness = createComposerHarness({ sessions: { sendMessage } });
    harness.updateSession({ thinking: true });
    await act(async () => render(harness.screen()));
    for (const button of ["Queue instead", "Send message"]) {
      await typeMessage("Rename the module, run its tests and tell me what is left to do");
      await press(button);
    }
    screen.getByRole("alert");
    // The anchor selects the row's own button, since the names of its other two buttons begin with
    // "Send now" and "Remove from queue".
    await press(/^Rename the module/);
    expect(await faultsOnPhones()).toEqual([]);
    await press(/^Model/);
    await screen.findByRole("radio", { name: "Scripted small" });
    expect(await faultsOnPhones()).toEqual([]);
  },
  SLOW_LAYOUT_MS,
);
