/** The workflow engine's vocabulary. Data only: the engine itself runs on the server. */
export * from "./contract/graph";
export * from "./contract/outcomes";
export * from "./contract/records";
export * from "./contract/typedErrors";
