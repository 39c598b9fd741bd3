export * from "./analytics";
export * from "./sessionOps";
export * from "./workspaceOps";
