/*
 * Checks which model and account a session's composer shows, and what a change of model writes
 * back. The first two tables call the pure functions on one shared `MODELS` list in which several
 * models name an account. The last two tests render the whole composer over a harness, replace its
 * `fetch`, and follow a press on the picker through to the stored configuration. There no model
 * names its account, so the list has to be asked for once more with the account of the session.
 */
import { act, render, screen } from "@testing-library/react";
import { measureViews } from "@zanvo/zoda/agentChat/composer/testing/composerScreen";
import { mergeSession } from "@zanvo/zoda/store/mergeRules";
import { press } from "@zanvo/zoda/testing/press";
import { getAvailableModels } from "@zanvo/zoda/zodaSessions/models/sessionOptions";
import { expect, test } from "vitest";
import { currentModel, modelSettings, pillName } from "./sessionModels";
import { createComposerHarness } from "./testing/composerHarness";

const levels = (...supportedEffortLevels: string[]) => ({ supportedEffortLevels });
/**
 * Covers the cases that the tables need: one model under two accounts with different effort
 * levels, a model with a single account, and one with neither an account nor declared levels. The
 * rows also rely on an "auto" entry, which `getAvailableModels` adds.
 */
const MODELS = getAvailableModels("zanvo-code", {
  models: [
    {
      zoda: "gpt-5-mini",
      value: "GPT-5 mini",
      providerId: "openai",
      providerLabel: "OpenAI (own key)",
      integrationAccountId: "own",
      reasoningCapabilities: levels("minimal", "high"),
    },
    {
      zoda: "gpt-5-mini",
      value: "GPT-5 mini",
      providerId: "openai",
      providerLabel: "OpenAI (Acme)",
      integrationAccountId: "company",
      reasoningCapabilities: levels("high", "newest"),
    },
    { zoda: "claude-opus-4-5", value: "Opus", integrationAccountId: "plan" },
    { zoda: "llama", value: "Llama", reasoningEffortSupported: true },
  ],
});
const sessionWith = (zodaConfig: object) =>
  mergeSession(null, { id: "s1", metadata: { flavor: "zanvo-code", zodaConfig } });

// Each row gives the stored configuration, the pill's text and the account of the marked offer. A
// model with two accounts is marked only if the session names one of them. Opus has one offer, so
// it is marked as "plan" when no account is stored, but not when the stored account is "removed".
// In the router row the last slash splits path from id, hence "Deepseek r1:free
// (router/deepseek)".
test.each([
  [{ modelMode: "gpt-5-mini", integrationAccountId: "company" }, "GPT-5 mini · Acme", "company"],
  [{ modelMode: "gpt-5-mini" }, "GPT-5 mini", null],
  [{ modelMode: "gpt-5-mini", integrationAccountId: "removed" }, "GPT-5 mini", null],
  [{ modelMode: "claude-opus-4-5" }, "Opus", "plan"],
  [{ modelMode: "claude-opus-4-5", integrationAccountId: "removed" }, "Opus", null],
  [{ modelMode: "gpt-4-removed", integrationAccountId: "own" }, "GPT-4 removed", null],
  [{ modelMode: "router/deepseek/deepseek-r1:free" }, "Deepseek r1:free (router/deepseek)", null],
  [{ modelMode: "auto", integrationAccountId: "own" }, "Auto routing", null],
])("with %j, the pill reads %j and the picker marks the offer of %j", (config, name, marked) => {
  const model = currentModel(sessionWith(config), MODELS);
  const selectedKey = model.selectionKey ?? model.key;
  // Offers of one model share its key, so the selection key has to tell them apart; "auto" and
  // "llama" are found by their plain key.
  const checked = MODELS.find(({ key, selectionKey = key }) => selectionKey === selectedKey);
  expect([pillName(model), checked?.integrationAccountId ?? null]).toEqual([name, marked]);
});

// `reasoningEffort` is expected only where the old effort does not fit the new model. The
// company's offer has "high" and "newest", so "minimal" falls back to "auto". Llama supports
// effort without declaring levels, so the general list applies, which has "xhigh" but not "max".
test.each([
  ["company:gpt-5-mini", "high", { integrationAccountId: "company" }],
  ["company:gpt-5-mini", "newest", { integrationAccountId: "company" }],
  ["company:gpt-5-mini", "minimal", { integrationAccountId: "company", reasoningEffort: "auto" }],
  ["plan:claude-opus-4-5", "auto", { integrationAccountId: "plan" }],
  ["llama", "xhigh", { integrationAccountId: null }],
  ["llama", "max", { integrationAccountId: null, reasoningEffort: "auto" }],
  ["auto", "high", { integrationAccountId: null, reasoningEffort: "auto" }],
])("choosing %s at the effort %j writes %j", (choice, reasoningEffort, expected) => {
  // Starting from "own" shows that the account is written with each choice, as null for a model
  // that names none.
  const session = sessionWith({ integrationAccountId: "own", reasoningEffort });
  const chosen = MODELS.find(({ key, selectionKey = key }) => selectionKey === choice);
  // Fails the test if a row's choice is missing from the list, and narrows the type for the next
  // line.
  if (!chosen) return expect.unreachable();
  expect(modelSettings(session, MODELS, chosen)).toEqual({ modelMode: chosen.key, ...expected });
});

test("if no model names its account, only those of the session's account are offered", async () => {
  measureViews();
  const { host, screen: composer, session, updateSession } = createComposerHarness();
  // Keyed by the account in the request. Null stands for a request without one, which also returns
  // "private", a model that the company does not offer.
  const offers = new Map([
    [null, ["large", "small", "private"]],
    ["company", ["large", "small"]],
  ]);
  host.api.fetch = async (path) => {
    // Without a query string the parameter reads as null, which is the key of the unrestricted
    // list.
    const account = new URLSearchParams(path.split("?")[1]).get("integration_account_id");
    return Response.json({ models: offers.get(account), executionEnvironments: [] });
  };
  const zodaConfig = { modelMode: "large", integrationAccountId: "company" };
  updateSession({ metadata: { flavor: "zanvo-code", zodaConfig } });
  await act(async () => void render(composer()));
  await press(/^Model: Large/);
  // "Private" would be here if the answer to the first, unrestricted request were shown.
  expect(screen.getAllByRole("radio").map((radio) => radio.ariaLabel)).toEqual([
    "Auto routing",
    "Large",
    "Small",
  ]);
  // As no model names an account, the choice leaves "company" in place, and the same holds for
  // automatic routing below.
  await press("Small", "radio");
  expect(session()?.metadata?.zodaConfig).toEqual({ ...zodaConfig, modelMode: "small" });
  await press(/^Model: Small/);
  await press("Auto routing", "radio");
  expect(session()?.metadata?.zodaConfig).toEqual({ ...zodaConfig, modelMode: "auto" });
});

test("a list that could not be read is read again with the next look", async () => {
  measureViews();
  const { host, screen: composer, session, updateSession } = createComposerHarness();
  let isDown = true;
  host.api.fetch = async (path) =>
    isDown
      ? new Response("", { status: 503 })
      : Response.json({ models: path.includes("=removed") ? [] : ["large", "small"] });
  await act(async () => void render(composer()));
  // The recovery alone loads nothing: it is the press on the pill that starts another attempt.
  isDown = false;
  await press(/^Model:/);
  await screen.findByRole("radio", { name: "Large" });

  // A removed account offers nothing, and automatic routing leads away from it.
  const zodaConfig = { modelMode: "large", integrationAccountId: "removed" };
  // The session's own list still has "large". It must not stand in here, because an empty answer
  // for a named account counts as an answer.
  const metadata = { flavor: "zanvo-code", zodaConfig, models: [{ zoda: "large" }] };
  await act(async () => updateSession({ metadata }));
  // The picker is still open from the press above. The account must be written as null, since a
  // patch that left it out would keep "removed".
  await press("Auto routing", "radio");
  expect(session()?.metadata?.zodaConfig).toEqual({
    modelMode: "auto",
    integrationAccountId: null,
  });
});
