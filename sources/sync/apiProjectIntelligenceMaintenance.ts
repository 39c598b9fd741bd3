/** The import surface of project maintenance: small typed changes to work items, and their receipts. */
export type {
  MaintenanceAction,
  MaintenanceOperationRequest,
} from "./projectIntelligence/maintenance/operationRequest";
export type {
  MaintenanceReceipt,
  MaintenanceTarget,
} from "./projectIntelligence/maintenance/receipt";
export * from "./projectIntelligence/maintenance/receiptReads";
export * from "./projectIntelligence/maintenance/workItemLookups";
export * from "./projectIntelligence/maintenance/writes";
