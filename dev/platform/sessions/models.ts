/** The models that the scripted agent pretends to run, with their prices. */

export const DEFAULT_MODEL = "scripted-large";

export const MODELS = [
  model(DEFAULT_MODEL, "Scripted Large", 3, 15),
  model("scripted-small", "Scripted Small", 0.25, 1.25),
];

export function pricesOf(ids: readonly string[]): object {
  return Object.fromEntries(ids.map((id) => [id, MODELS.find((each) => each.id === id) ?? null]));
}

function model(id: string, label: string, inputPricePerMTok: number, outputPricePerMTok: number) {
  return {
    id,
    label,
    providerId: "local",
    providerLabel: "Local platform",
    available: true,
    modality: "chat",
    reasoning: true,
    reasoningEffortSupported: true,
    reasoningCapabilities: { supportedEffortLevels: ["low", "medium", "high"] },
    contextWindow: 200_000,
    maxOutput: 8192,
    inputPricePerMTok,
    outputPricePerMTok,
    priceBasis: "catalog",
  };
}
