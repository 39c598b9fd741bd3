/** Evaluation, comparison, migration and redaction of configuration values. */
export * from "./configuration/evaluation";
export * from "./configuration/schemaDiff";
export * from "./configuration/semanticDiagnostics";
export * from "./configuration/valueForms";
