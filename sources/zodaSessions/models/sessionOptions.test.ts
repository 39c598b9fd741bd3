/*
 * Checks how raw model and mode lists from a session's metadata become picker options. Most cases
 * feed small hand-made lists to the public functions and compare just the names, labels or support
 * flags that come out. The later cases follow reasoning data further, from the metadata through
 * the options into the effort tables. Listing models also registers them in the model catalog,
 * which the functions under test read back.
 */
import { expect, test } from "vitest";
import { modelOptionDisplayName, prettifyModelLabel, providerDisplayLabel } from "./modelLabels";
import { zodaSessionModelOptionToMetadataOption } from "./modelOptions";
import { getDefaultEffortKeyForModel, getEffortLevelsForModel } from "./modeTables";
import {
  getAvailableModels,
  getAvailablePermissionModes,
  mapMetadataOptions,
  modelOptionsForAutoRoutingMode,
  resolveCurrentOption,
  withDeclaredModelReasoningSupport,
} from "./sessionOptions";

const names = (options: readonly { name: string }[]) => options.map(({ name }) => name);

// A dash between two short numbers becomes a dot only in the newer name order: "claude-sonnet-4-5"
// reads "4.5", while "claude-3-5-sonnet" keeps "3 5". A date stays a separate word, and a blank id
// gives an empty label.
test.each([
  ["claude-sonnet-4-5-20250929", "Claude Sonnet 4.5 20250929"],
  ["claude-opus-4-20250514", "Claude Opus 4 20250514"],
  ["claude-haiku-latest", "Claude Haiku latest"],
  ["claude-3-5-sonnet", "Claude 3 5 sonnet"],
  ["GPT-4o-mini", "GPT-4o mini"],
  ["gemini-2.5-flash-lite", "Gemini 2.5 Flash Lite"],
  [" ", ""],
])("the model %j reads %j", (id, label) => {
  expect(prettifyModelLabel(id)).toBe(label);
});

test("a provider's label loses its notes on signing in", () => {
  expect(providerDisplayLabel("google-vertex", "My Vertex")).toBe("Gemini");
  expect(providerDisplayLabel("acme", "Acme (beta) OAuth")).toBe("Acme");
  // The double space is deliberate: the note has to be recognised whatever the spacing inside it.
  expect(providerDisplayLabel("router", "Router using  API key")).toBe("Router");
  expect(modelOptionDisplayName("gpt-4.1", null, "openai")).toBe("OpenAI > GPT-4.1");
});

/**
 * One list covers several exclusions: a repeated key, the reserved "auto", an image model and an
 * entry that is not a record. Which of them drop out depends on the family.
 */
const models = [
  { zoda: "big-one", value: "big-one", providerLabel: "Acme" },
  { zoda: "auto", value: "Served auto" },
  { zoda: "drawer", value: "Drawer", modality: "image" },
  { zoda: "big-one", value: "Again" },
  "malformed",
];

// The own family drops "auto", "default" and the image model, and prettifies "big-one" because its
// label equals its key. Codex keeps all three served keys and gains a default entry only when the
// server lists none.
test.each([
  ["zanvo-code", [...models, { zoda: "default" }], ["Auto routing", "Acme > Big one"]],
  ["zanvo-code", undefined, ["Auto routing"]],
  ["codex", models, ["default model", "Acme > big-one", "Served auto", "Drawer"]],
  ["codex", [{ zoda: "default", value: "Theirs" }], ["Theirs"]],
  ["gemini", [], ["default model"]],
])("the models of a %s session (%#)", (family, served, expected) => {
  expect(names(getAvailableModels(family, { models: served }))).toEqual(expected);
});

test("models of several accounts say who pays, where their names do not", () => {
  const offer = (account: string, providerLabel: string, zoda: string, value: string) => ({
    ...{ integrationAccountId: account, providerId: "openai", providerLabel },
    ...{ zoda, value },
  });
  // Accounts "b" and "c" share one provider label, so their ids have to tell them apart. Account
  // "b" also offers two keys named "GPT-5", so the keys are added to those names.
  const served = [
    offer("a", "OpenAI (own key)", "gpt-5", "GPT-5"),
    offer("a", "OpenAI (own key)", "gpt-5", "Again"),
    offer("a", "OpenAI (own key)", "o3", "o3"),
    offer("b", "OpenAI (Acme)", "gpt-5", "GPT-5"),
    offer("b", "OpenAI (Acme)", "azure/gpt-5", "GPT-5"),
    offer("c", "OpenAI (Acme)", "gpt-4o", "GPT-4o"),
    { zoda: "llama", value: "Llama", providerLabel: "Local (this Mac)" },
  ];
  // The first option is auto routing, which belongs to no account.
  const [, ...options] = getAvailableModels("zanvo-code", { models: served });
  expect(
    options.map((option) => [option.providerLabel, option.modelLabel, option.accountLabel]),
  ).toEqual([
    ["OpenAI (own key)", "GPT-5", "OpenAI (own key)"],
    ["OpenAI (own key)", "O3", null],
    ["OpenAI (Acme) (b)", "GPT-5 (gpt-5)", "OpenAI (Acme) (b)"],
    ["OpenAI (Acme) (b)", "GPT-5 (azure/gpt-5)", "OpenAI (Acme) (b)"],
    ["OpenAI (Acme) (c)", "GPT-4o", null],
    ["Local", "Llama", null],
  ]);
});

test("options leave out what another program gives as null or as an empty text", () => {
  // Typed as a plain object so that the null passes the type check. The price of 0 is a real value
  // and has to survive, unlike the empty id and the null.
  const facts: object = { integrationAccountId: "", contextWindow: null, inputPricePerMTok: 0 };
  const option = { id: "m", label: "", capabilities: [], ...facts };
  const entry = { zoda: "m", value: "m", description: null, inputPricePerMTok: 0 };
  expect(zodaSessionModelOptionToMetadataOption(option)).toEqual(entry);
  expect(mapMetadataOptions([{ ...entry, ...facts }])).toEqual(mapMetadataOptions([entry]));
});

test("only families without a fixed table take their modes from the session", () => {
  const metadata = { operatingModes: [{ zoda: "plan", value: "plan/plan" }] };
  const modesOf = (family: string) => getAvailablePermissionModes(family, metadata, (key) => key);
  expect(names(modesOf("gemini"))).toEqual(["Plan"]);
  expect(names(modesOf("codex"))[1]).toBe("agentInput.codexPermissionMode.readOnly");
  // The null and the unknown "gone" are skipped, so "plan" wins by its place among the candidates.
  expect(resolveCurrentOption(modesOf("zanvo-code"), [null, "gone", "plan", "ask"])?.key).toBe(
    "plan",
  );
});

// The second row shows that a capabilities record without a level list leaves support unknown,
// even when support was declared. The last row shows that a false `reasoning` is not a declared
// lack of support.
test.each([
  [
    { reasoningEffortSupported: false, reasoningCapabilities: { supportedEffortLevels: ["low"] } },
    false,
  ],
  [{ reasoningEffortSupported: true, reasoningCapabilities: {} }, undefined],
  [{ reasoning: true, reasoningCapabilities: { supportedEffortLevels: [] } }, false],
  [{ capabilities: [" Reasoning "] }, true],
  [{ reasoning: false }, undefined],
])("reasoning support of %j", (facts, supported) => {
  const option = withDeclaredModelReasoningSupport({ key: "m", name: "M", ...facts });
  expect(option.reasoningEffortSupported).toBe(supported);
});

test("a session's model keeps its effort levels when this client does not know one", () => {
  // The number 7 stands for a level that cannot be read; it must not take the two valid ones with
  // it.
  const reasoningCapabilities = { supportedEffortLevels: ["none", "low", 7] };
  const [model] = getAvailableModels("claude", { models: [{ zoda: "m", reasoningCapabilities }] });
  expect(model?.reasoningEffortSupported).toBe(true);
  expect(names(getEffortLevelsForModel("claude", "m", model?.reasoningCapabilities))).toEqual([
    "none",
    "low",
  ]);
});

test("declared effort levels replace the family's, and auto routing can be off", () => {
  // An empty capabilities record still counts as a declaration, so the family's own levels are not
  // used.
  expect(getEffortLevelsForModel("claude", "opus", {})).toEqual([]);
  expect(["opus", "default"].map((key) => getDefaultEffortKeyForModel("claude", key))).toEqual([
    "xhigh",
    null,
  ]);
  // Without metadata the own family still offers auto routing, so turning it off leaves an empty
  // list.
  const own = getAvailableModels("zanvo-code", null);
  expect(modelOptionsForAutoRoutingMode(own, "off")).toEqual([]);
  expect(modelOptionsForAutoRoutingMode(own, "reasoning")[0]?.description).toContain(
    "only its reasoning",
  );
});
