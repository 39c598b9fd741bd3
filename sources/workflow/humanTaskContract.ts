/** Human tasks: the questions for which a workflow run stops and waits for a person. */
export * from "./humanTasks/authorization";
export { approvalChoices } from "./humanTasks/choices";
export * from "./humanTasks/constants";
export * from "./humanTasks/diagnostics";
export * from "./humanTasks/humanTask";
export * from "./humanTasks/humanTaskStore";
export * from "./humanTasks/node";
export * from "./humanTasks/secrets";
export * from "./humanTasks/validation";
