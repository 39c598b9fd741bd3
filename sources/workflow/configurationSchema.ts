/** The bounded JSON Schema subset in which configurations and typed human input are declared. */
export * from "./configuration/declaration";
export * from "./configuration/schemaCheck";
export * from "./configuration/subset";
export * from "./configuration/valueCheck";
export { jsonEqual } from "./jsonValues";
