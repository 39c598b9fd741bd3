/** The canonical routes of the app: path constants, path builders and the strict parser. */

export * from "./canonicalRoute";
export * from "./comparisonRoutes";
export * from "./developTargets";
export * from "./parser/parseRoute";
export * from "./paths/flowPaths";
export * from "./paths/globalPaths";
export * from "./paths/projectPaths";
export * from "./paths/sessionPaths";
export * from "./paths/shiftPaths";
export * from "./recordings";
export {
  decodeRoutePathValue,
  decodeRouteSegments,
  identitySegment,
  isMappedScreenIdentifier,
  isOpaqueWorkspaceId,
  isQaIdentifier,
} from "./routeSegments";
export * from "./routeVocabulary";
export * from "./studioRoutes";
export * from "./workbenchAttempts";
