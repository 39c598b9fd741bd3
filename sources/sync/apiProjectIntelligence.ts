/** The import surface of the project intelligence client: records, context, writes and reports. */
export * from "./projectIntelligence/activity";
export * from "./projectIntelligence/analytics";
export {
  type AuthoredChecklist,
  type AuthoredChecklistReceipt,
  requireProjectIntelligenceAuthoredChecklist,
} from "./projectIntelligence/authoredChecklist";
export * from "./projectIntelligence/authoredWorkItems";
export * from "./projectIntelligence/currentContext";
export * from "./projectIntelligence/currentRecords";
export { isEstimate, type ProjectIntelligenceEstimate } from "./projectIntelligence/estimate";
export * from "./projectIntelligence/grants";
export * from "./projectIntelligence/progress";
export type { ProjectIntelligenceInteraction } from "./projectIntelligence/projectIntelligenceInteraction";
export {
  isProjectIntelligenceSource,
  type ProjectIntelligenceSource,
} from "./projectIntelligence/projectIntelligenceSources";
export * from "./projectIntelligence/publications";
export {
  isCurrentRecord,
  normalizeCurrentRecordInteraction,
  type ProjectIntelligenceRecord,
  type ReceivedRecord,
} from "./projectIntelligence/record";
export * from "./projectIntelligence/recordWrites";
export * from "./projectIntelligence/reviews";
export {
  isProjectIntelligenceProductIds,
  isProjectIntelligenceScope,
  type ProjectIntelligenceScope,
} from "./projectIntelligence/scope";
export * from "./projectIntelligence/sourceCapture";
export * from "./projectIntelligence/workbenchRequests";
