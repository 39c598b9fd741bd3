/*
 * Checks the placement arithmetic directly and everything else through a rendered composer, as a
 * user would: press a pill, read the radios, choose one and look at the host's callback. Radio
 * labels in document order stand for the list's content, so grouping, sorting and closing are all
 * seen through them. `getBy` queries throw when nothing matches, so a bare one serves as an
 * assertion.
 */
import { fireEvent, screen } from "@testing-library/react";
import { press } from "@zanvo/zoda/testing/press";
import { expect, test, vi } from "vitest";
import { renderComposer } from "../testing/composerScreen";
import { computeChromePickerLayout } from "./pickerLayout";
import type { NativeChromePickerRequest } from "./pickerTypes";

/**
 * " acme " must join "Acme" in spite of its blanks and case, and "auto" must stay outside the
 * group although it names a provider.
 */
const MODELS = [
  { key: "auto", name: "Auto", providerLabel: "Acme" },
  {
    key: "big",
    name: "Acme > Big",
    modelLabel: "Big",
    providerLabel: "Acme",
    accountLabel: " Work ",
  },
  { key: "other", name: "Other", providerLabel: "Beta", description: "Fast" },
  { key: "small", name: "Small", providerLabel: " acme " },
];
/**
 * `queryAllByRole` returns an empty array where `getAllByRole` would throw, so a closed picker
 * reads as [].
 */
const choices = () =>
  screen.queryAllByRole("radio").map((radio) => radio.getAttribute("aria-label"));
const search = (value: string) =>
  fireEvent.change(screen.getByLabelText("Find a model or account"), { target: { value } });

// The last two rows sit on either side of the downward limit, 0.45 * 800 = 360. In the first, 400
// - 384 - 8 leaves 8 as the furthest left edge, so an anchor at x 300 is pulled back to it.
test.each([
  ["model", { x: 300, y: 700, height: 24 }, { width: 384, left: 8, bottom: 108, maxHeight: 650 }],
  ["model", undefined, { left: 8, bottom: 72, maxHeight: 650 }],
  ["reasoning", { x: 20, y: 100, height: 24 }, { width: 380, left: 12, top: 132, maxHeight: 460 }],
  ["reasoning", { x: 0, y: 359 }, { top: 395, maxHeight: 397 }],
  ["reasoning", { x: 0, y: 360 }, { bottom: 448, maxHeight: 344 }],
] as const)("the %s picker at %j", (target, anchor, layout) => {
  // `toMatchObject` lets each row name only the values it is about.
  expect(
    computeChromePickerLayout({ target, anchor, screenWidth: 400, screenHeight: 800 }),
  ).toMatchObject(layout);
});

test("models are grouped by provider, searched and bookmarked while the picker is open", async () => {
  const onModelModeChange = vi.fn();
  renderComposer({ modelMode: MODELS[3], availableModels: MODELS, onModelModeChange });
  await press("Model: Small. Tap to change.");
  // "Small" moves ahead of "Other" because it joins the Acme group, which was started by "Big".
  expect(choices()).toEqual(["Auto", "Big · Work", "Small", "Other"]);
  screen.getByRole("radio", { name: "Small", checked: true });

  await press("Add favorite Other");
  // The bookmarked model leaves its place at the end and leads the list, even before "Auto".
  expect(choices()[0]).toBe("Other");
  search("nothing");
  screen.getByText("No models match your search.");
  // Matches the description "Fast", which shows that blanks and case are ignored and that the
  // search goes beyond names.
  search(" FAST ");
  await press("Other", "radio");
  // One call with the chosen option, and no radios left because choosing closed the picker.
  expect([onModelModeChange.mock.calls, choices()]).toEqual([[[MODELS[2]]], []]);

  // Opening the picker again starts with no favourites, so the bookmark on "Other" is gone.
  await press(/^Model:/);
  await press("Favorites", "tab");
  screen.getByText(/^No favorite models yet/);
});

// "gpt-5-mini" is also part of the key "azure/gpt-5-mini"; "azure" finds that key and the full
// provider label of o3; "acme" matches only an account label.
test.each([
  ["gpt-5-mini", ["GPT-5 mini", "GPT-5 mini · Acme"]],
  ["azure", ["GPT-5 mini · Acme", "o3"]],
  ["west europe", ["o3"]],
  ["acme", ["GPT-5 mini · Acme"]],
])("the search for %j finds %j", async (query, expected) => {
  const own = { integrationAccountId: "own", providerId: "openai", providerLabel: "OpenAI" };
  const company = { ...own, integrationAccountId: "company" };
  const mini = { name: "GPT-5 mini" };
  const availableModels = [
    { ...own, ...mini, key: "gpt-5-mini" },
    { ...company, ...mini, key: "azure/gpt-5-mini", accountLabel: "Acme" },
    { ...own, key: "o3", name: "o3", fullProviderLabel: "OpenAI (Azure, West Europe)" },
  ];
  renderComposer({ availableModels, modelMode: availableModels[0], onModelModeChange: () => {} });
  await press(/^Model:/);
  // Both accounts have the same provider id and label, yet each gets a heading, as the account is
  // part of the group's key.
  expect(screen.getAllByText("OpenAI")).toHaveLength(2);
  search(query);
  expect(choices()).toEqual(expected);
});

// ["max", "low"] comes out as Low, Max, so the order is not the caller's. Undefined gives the
// common levels, while null leaves only Auto.
test.each([
  [undefined, ["Auto", "Low", "Medium", "High", "Extra High"]],
  [
    ["max", "low"],
    ["Auto", "Low", "Max"],
  ],
  [null, ["Auto"]],
])("the efforts %j are offered in order", async (availableReasoningEfforts, expected) => {
  // The current effort, "xhigh", is missing from two of the three lists, and the pill must still
  // name it.
  renderComposer({
    reasoningEffort: "xhigh",
    availableReasoningEfforts,
    onReasoningEffortChange: () => {},
  });
  await press("Reasoning effort: extra high. Tap to change.");
  expect(choices()).toEqual(expected);
});

test("of one model on two accounts, only the chosen one is checked", async () => {
  // Both options have the key "big", so only `selectionKey` can tell them apart.
  const availableModels = ["Home", "Work"].map((name) => ({
    key: "big",
    selectionKey: name,
    name,
  }));
  renderComposer({ modelMode: availableModels[1], availableModels, onModelModeChange: () => {} });
  await press(/^Model:/);
  expect(screen.getByRole("radio", { checked: true }).getAttribute("aria-label")).toBe("Work");
});

test("a chosen permission mode reaches the host", async () => {
  const onPermissionModeChange = vi.fn();
  const availableModes = ["Yolo", "Plan"].map((name) => ({ key: name.toLowerCase(), name }));
  renderComposer({ permissionMode: availableModes[0], availableModes, onPermissionModeChange });
  await press(/^Permission mode/);
  await press("Plan", "radio");
  // The host receives the whole option, not just its key.
  expect(onPermissionModeChange).toHaveBeenCalledExactlyOnceWith(availableModes[1]);
});

test("a choice is ignored once the configuration is disabled", async () => {
  const onReasoningEffortChange = vi.fn();
  const update = renderComposer({ reasoningEffort: "low", onReasoningEffortChange });
  await press(/^Reasoning/);
  // The change arrives while the picker is open, so disabling must also stop choices from rows
  // already on screen.
  update({ configurationDisabled: true });
  await press("High", "radio");
  expect(onReasoningEffortChange).not.toHaveBeenCalled();
});

test("an adapter's picker drops choices and closes once the adapter is no longer current", async () => {
  const onPermissionModeChange = vi.fn();
  const mode = { key: "plan", name: "Plan" };
  const nativeChromePicker = {
    isCurrent: vi.fn(() => true),
    // This commit function runs whatever it is given, so the choice has to be dropped outside it.
    render: ({ renderBody, closeActivation }: NativeChromePickerRequest) =>
      renderBody(
        { left: 0, top: 0, maxWidth: 300, maxHeight: 300 },
        (choice) => choice(),
        closeActivation,
      ),
  };
  const update = renderComposer({
    permissionMode: mode,
    availableModes: [mode],
    onPermissionModeChange,
    nativeChromePicker,
  });
  await press(/^Permission mode/);
  // The adapter's output takes the place of the modal dialog.
  expect(screen.queryByRole("dialog")).toBeNull();
  // Nothing renders again at this point, so the next press meets rows that are still shown and
  // must be refused at the time of the choice.
  nativeChromePicker.isCurrent.mockReturnValue(false);
  await press("Plan", "radio");
  expect(onPermissionModeChange).not.toHaveBeenCalled();
  // An unrelated prop is enough: any new render notices that the adapter is out of date and
  // removes the picker.
  update({ placeholder: "Rendered again" });
  expect(choices()).toEqual([]);
});

test("the chrome row hides the default mode, and speaks its usage", () => {
  renderComposer({
    permissionMode: { key: "default", name: "Default" },
    sessionTokens: 1500,
    compactionPercent: 74.5,
  });
  // Token counts are shortened, 1500 to 1.5k, and the percentage is rounded, 74.5 to 75.
  expect(screen.queryByLabelText(/^Permission mode/)).toBeNull();
  screen.getByLabelText("Session usage: 1.5k tokens");
  screen.getByLabelText("Context window 75% full");
});
