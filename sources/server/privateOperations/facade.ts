/**
 * The entry point for all private operations. An operation's first argument is what it is bound to,
 * if anything (an identity, an owner or a server URL); its own arguments follow. See each family's
 * module for its paths, and `transports.ts` for results and errors.
 */
import { zanvoZodaFetch } from "@zanvo/zoda/host/http";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { requestJson, requestOk } from "../requests";
import type { ShiftRequestIdentity } from "../shift";
import { createPrivateAgentRuntimeOperations } from "./agentRuntimes";
import { createPrivateAttachmentOperations } from "./attachments";
import { createPrivateAuthorizationOperations } from "./authorization";
import { createPrivateBackupOperations } from "./backups";
import { createPrivateBudgetOperations } from "./budgets";
import { createPrivateConnectionOperations } from "./connections";
import { createPrivateCreditBalanceOperations } from "./creditBalance";
import { createPrivateDesktopOperations } from "./desktop";
import { createPrivateFirstRunRestoreOperations } from "./firstRunRestore";
import { createPrivateHealthOperations } from "./health";
import { createPrivateLineOperations } from "./lines";
import { createPrivateMachineMediaOperations } from "./machineMedia";
import { createPrivatePlanningOperations } from "./planning";
import { createPrivateProjectWorkOperations } from "./projectWork";
import { createPrivateQaOperations } from "./qa";
import { createPrivateStudioAgentTestOperations } from "./studioAgentTests";
import { createPrivateStudioPromoOperations } from "./studioPromos";
import { createPrivateStudioRunOperations } from "./studioRuns";
import { createPrivateToolsOperations } from "./tools";
import {
  budgetTransport,
  connectionJsonTransport,
  desktopBaseTransport,
  directBaseTransport,
  firstRunRestoreTransport,
  identityJsonTransport,
  identityOkTransport,
  pathOnlyTransport,
  type RuntimeOwner,
  runtimeOwnerTransport,
  type SuppliedFetcher,
  shiftTransport,
  studioPromoTransport,
  suppliedFetcherTransport,
  type ToolsOwner,
  toolsTransport,
} from "./transports";

/**
 * The never[] parameters let a function with any parameter types pass as an Operation. With
 * unknown[] the compiler would refuse a method that takes, say, a string.
 */
type Operation = (...args: never[]) => unknown;

/**
 * Puts the binding in front of an operation's own parameters and keeps its result type. An
 * operation (step, body, headers) bound to a server URL becomes (baseUrl, step, body, headers).
 * Inference works on a plain signature, so an operation with type parameters of its own would lose
 * them here.
 */
type Bound<Binding, Bindable> = Bindable extends (...args: infer Arguments) => infer Result
  ? (binding: Binding, ...args: Arguments) => Result
  : never;

/**
 * Takes a function that builds a family for one binding and returns a picker that turns a method
 * name into a function to export. The constraint on Operations requires each member to be callable
 * while keeping the exact names, so a name that the family lacks does not compile.
 */
function boundTo<Binding, Operations extends Record<keyof Operations, Operation>>(
  operationsFor: (binding: Binding) => Operations,
) {
  // The family is built inside the returned function, on each call. Picking a name while the
  // module loads therefore needs no identity and sends nothing, and calls for two identities each
  // make their own family. An error thrown while building it reaches the caller at once, not as a
  // rejected promise. The cast restores the types that never[] and unknown erase.
  return <Name extends keyof Operations>(name: Name) =>
    ((binding: Binding, ...args: never[]) => operationsFor(binding)[name](...args)) as Bound<
      Binding,
      Operations[Name]
    >;
}

// Agent runtimes

export function privateListAgentRuntimes(owner: RuntimeOwner): Promise<unknown> {
  // The owner is used twice: it selects the transport and is also the operation's argument. A
  // function from boundTo would hand it to the transport alone.
  return createPrivateAgentRuntimeOperations(runtimeOwnerTransport(owner)).listAgentRuntimes(owner);
}

/**
 * Written out because the abort signal comes from the owner and has to go in as the operation's
 * last argument. A caller who wants to cancel sets it on the owner, not as a third argument.
 */
export function privateGetAgentRuntimeBinding(
  owner: RuntimeOwner,
  sessionId: string,
): Promise<unknown> {
  const runtimes = createPrivateAgentRuntimeOperations(runtimeOwnerTransport(owner));
  return runtimes.getAgentRuntimeBinding(sessionId, owner.signal);
}

// Project planning

const planning = boundTo((identity: RequestIdentity) =>
  createPrivatePlanningOperations(identityJsonTransport(identity)),
);
/**
 * Each function in this group takes the identity first and passes the rest on unchanged, so
 * privateGetPlanningForecast(identity, ...args) ends as getPlanningForecast(...args) on a family
 * made for that identity.
 */
export const privatePreviewAgentAcceptancePermission = planning("previewAgentAcceptancePermission");
export const privateWriteAgentAcceptancePermission = planning("writeAgentAcceptancePermission");
export const privatePrepareCheckPlan = planning("prepareCheckPlan");
export const privatePreparePausedCheckPlan = planning("preparePausedCheckPlan");
export const privateReadmitPausedChecks = planning("readmitPausedChecks");
export const privateListPlanningProposals = planning("listPlanningProposals");
export const privateDecidePlanningProposal = planning("decidePlanningProposal");
export const privateGetPlanningForecast = planning("getPlanningForecast");
export const privateListReestimateRequests = planning("listReestimateRequests");
export const privateReserveReestimateStart = planning("reserveReestimateStart");
export const privateRetryReestimate = planning("retryReestimate");
export const privateGetReleaseSpend = planning("getReleaseSpend");
export const privateActOnTaskBudget = planning("actOnTaskBudget");
export const privateGetTaskSafety = planning("getTaskSafety");
export const privateControlTaskExecution = planning("controlTaskExecution");

// Studio

const agentTests = boundTo((identity: RequestIdentity) =>
  createPrivateStudioAgentTestOperations(identityJsonTransport(identity)),
);
export const privateListStudioAgentTestOptions = agentTests("listStudioAgentTestOptions");
export const privateListStudioAgentTests = agentTests("listStudioAgentTests");
export const privateCreateStudioAgentTest = agentTests("createStudioAgentTest");
/**
 * After the identity come the project and workspace ids as one object, then the test id. Project
 * p:1/a, workspace "w 1" and test t:1 give
 * /v1/projects/p:1%2Fa/intelligence/studio/agent-tests/t%3A1?workspaceId=w+1, with the workspace
 * in the query.
 */
export const privateReadStudioAgentTest = agentTests("readStudioAgentTest");
export const privateUpdateStudioAgentTest = agentTests("updateStudioAgentTest");
export const privateEstimateStudioAgentTestRun = agentTests("estimateStudioAgentTestRun");
export const privateCreateStudioAgentTestDevelopTask = agentTests(
  "createStudioAgentTestDevelopTask",
);

/**
 * Promos have studioPromoTransport, while the other two identity-bound Studio groups use
 * identityJsonTransport. An operation moved between the groups would change transport, and with it
 * possibly its results and errors.
 */
const promos = boundTo((identity: RequestIdentity) =>
  createPrivateStudioPromoOperations(studioPromoTransport(identity)),
);
export const privateListStudioPromos = promos("listStudioPromos");
export const privateCreateStudioPromo = promos("createStudioPromo");
export const privatePinStudioScenario = promos("pinStudioScenario");
export const privateReadStudioPromoRevision = promos("readStudioPromoRevision");
export const privateSaveStudioPromoRevision = promos("saveStudioPromoRevision");
export const privateReadStudioAssetState = promos("readStudioAssetState");
/**
 * The content type, total size and offset travel in the query and the chunk itself is the body.
 * For a 9-byte PNG sent from the start the query is type=image%2Fpng&total=9&offset=0; a later
 * chunk differs in its offset.
 */
export const privateUploadStudioAssetChunk = promos("uploadStudioAssetChunk");
export const privateReadStudioAssetRange = promos("readStudioAssetRange");
export const privateListStudioScenarioFiles = promos("listStudioScenarioFiles");
export const privateReadStudioScenarioFile = promos("readStudioScenarioFile");
export const privateWriteStudioScenarioFile = promos("writeStudioScenarioFile");
export const privateReadStudioScenarioRecord = promos("readStudioScenarioRecord");
export const privateCommitStudioScenario = promos("commitStudioScenario");

const studioRuns = boundTo((identity: RequestIdentity) =>
  createPrivateStudioRunOperations(identityJsonTransport(identity)),
);
export const privateListStudioRuns = studioRuns("listStudioRuns");
export const privateReadStudioRun = studioRuns("readStudioRun");
export const privateStartStudioRun = studioRuns("startStudioRun");
/**
 * The last argument, the change to make, becomes a segment of the path. A value such as ".." or
 * "a/b" rejects with "path is invalid" before the transport is called.
 */
export const privateChangeStudioRun = studioRuns("changeStudioRun");
export const privateListStudioProjects = studioRuns("listStudioProjects");

/**
 * An address is returned as a plain path and not fetched: the log of run r1 in project p:1/a is
 * /v1/projects/p:1%2Fa/studio/runs/r1/evidence/log. No identity is needed for that, so one family
 * made at load serves every caller.
 */
const studioRunAddresses = createPrivateStudioRunOperations(pathOnlyTransport);
export const privateStudioRunScreenshotAddress = studioRunAddresses.studioRunScreenshotAddress;
export const privateStudioRunLogAddress = studioRunAddresses.studioRunLogAddress;
export const privateStudioRunVideoAddress = studioRunAddresses.studioRunVideoAddress;

// Desktop

const desktop = createPrivateDesktopOperations(zanvoZodaFetch);
/**
 * Groups without a binding export their methods as bare functions, detached from the family
 * object. A method that relied on "this" would fail when called through such an export.
 */
export const privateProbeHostCore = desktop.probeCore;
export const privateReadFileJournal = desktop.readFileJournal;

/** A null URL means the signed-in account's server. */
const desktopAt = boundTo((baseUrl: string | null) =>
  createPrivateDesktopOperations(desktopBaseTransport(baseUrl)),
);
/**
 * The URL has to be given even when it is null. If it were left out, the operation's own first
 * argument would be taken as the URL.
 */
export const privateReadQaUpdateStatus = desktopAt("readQaUpdateStatus");
export const privateRequestQaUpdate = desktopAt("requestQaUpdate");

/**
 * Runs the same probeCore as privateProbeHostCore, but against the URL given here, and null is not
 * accepted. It resolves to the Response itself, so the caller reads the status and body.
 */
export function privateProbeDesktopCore(baseUrl: string, signal?: AbortSignal): Promise<Response> {
  return createPrivateDesktopOperations(directBaseTransport(baseUrl)).probeCore(signal);
}

/**
 * Written out so that Result stays generic: the caller's fetcher decides what the promise resolves
 * to. Through boundTo, Binding would be fixed to one type and the link between fetcher and result
 * would be lost.
 */
export function privateListRecorderScreenSources<Result>(
  fetcher: SuppliedFetcher<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const supplied = createPrivateDesktopOperations(suppliedFetcherTransport(fetcher));
  return supplied.listRecorderScreenSources(signal);
}

// Credit balance

const creditBalance = boundTo((identity: RequestIdentity) =>
  createPrivateCreditBalanceOperations(identityJsonTransport(identity)),
);
/**
 * The action selects both method and path. For account a, "read" is a GET of
 * /v1/llm/accounts/a/credit-balance, while "refresh" is a POST to the same path with /refresh
 * added.
 */
export const privateRequestProviderCreditBalance = creditBalance("requestCreditBalance");

// Authorization and attachments

const authorization = createPrivateAuthorizationOperations(zanvoZodaFetch);
/**
 * This group is bound to nothing: one family over zanvoZodaFetch is shared by all callers, so the
 * first argument is already the operation's own.
 */
export const privateListAuthorizationGrants = authorization.listAuthorizationGrants;
/**
 * An empty second argument is left out of the body, so revoking grant g with "" posts {}.
 */
export const privateRevokeAuthorizationGrant = authorization.revokeAuthorizationGrant;
export const privateListAuthorizationRequests = authorization.listAuthorizationRequests;
export const privateDecideAuthorizationRequest = authorization.decideAuthorizationRequest;
/**
 * The position to read back from is sent as before, and 0 counts as not given: 17 adds ?before=17,
 * whereas 0 asks for the audit from its default start.
 */
export const privateListAuthorizationAudit = authorization.listAuthorizationAudit;

const attachments = createPrivateAttachmentOperations(zanvoZodaFetch);
export const privateUploadFileAttachment = attachments.uploadFileAttachment;
export const privateReadFileAttachment = attachments.readFileAttachment;

// Project work

const projectWork = createPrivateProjectWorkOperations(requestJson, requestOk);
export const privateListTaskComments = projectWork.listTaskComments;
export const privateAddTaskComment = projectWork.addTaskComment;
export const privateListTaskAttachments = projectWork.listTaskAttachments;
/**
 * The upload goes through requestOk, the second transport, and the file is the body. Its name and
 * the operation id go in the query, so "a b/c.txt" with id o1 becomes
 * name=a+b%2Fc.txt&operationId=o1.
 */
export const privateUploadTaskAttachment = projectWork.uploadTaskAttachment;
export const privateDownloadTaskAttachment = projectWork.downloadTaskAttachment;
export const privateSearchProjectWorkItems = projectWork.searchProjectWorkItems;
export const privateListSessionWorkItems = projectWork.listSessionWorkItems;
export const privateListWorkLanePools = projectWork.listWorkLanePools;
export const privateResizeWorkLanePool = projectWork.resizeWorkLanePool;
export const privateInstallWorkLaneWorkflows = projectWork.installWorkLaneWorkflows;

// Budgets: the account's without a project id; the signed-in account's without an identity

export function privateGetBudgetSettings(
  projectId?: string | null,
  identity?: RequestIdentity | null,
  signal?: AbortSignal,
): Promise<unknown> {
  // The two optional arguments act independently. The identity selects the transport and the
  // project id selects the path: none gives /v1/settings/budgets, and p/1 gives
  // /v1/projects/p%2F1/settings/budgets. The identity comes second here, which is why boundTo does
  // not fit.
  const budgets = createPrivateBudgetOperations(budgetTransport(identity));
  return budgets.getBudgetSettings(projectId, signal);
}

/**
 * The project id must be written out, as null or undefined for the account's budgets, because the
 * required settings follow it. There is no signal parameter, so a caller cannot cancel the
 * replacement through this function.
 */
export function privateReplaceBudgetSettings(
  projectId: string | null | undefined,
  settings: unknown,
  identity?: RequestIdentity | null,
): Promise<unknown> {
  const budgets = createPrivateBudgetOperations(budgetTransport(identity));
  return budgets.replaceBudgetSettings(projectId, settings);
}

// Health, backups and restore

const health = boundTo((identity: RequestIdentity) =>
  createPrivateHealthOperations(identityJsonTransport(identity), identityOkTransport(identity)),
);
export const privateProbeServerHealth = health("probeServerHealth");
export const privateReadOpenHealthFindings = health("readOpenHealthFindings");
export const privateReadHealthChecks = health("readHealthChecks");
export const privateReadExternalServiceCalls = health("readExternalServiceCalls");
export const privateRunHealthChecks = health("runHealthChecks");
/**
 * A missing subject and an empty one are different requests. Probe h alone posts to
 * /v1/health/probes/h/run, while an empty string adds ?subject= to it.
 */
export const privateRunHealthProbe = health("runHealthProbe");
export const privateRecoverPackageService = health("recoverPackageService");
/**
 * The finding id is sent in the body as JSON text, so finding f gives {"findingId":"f"}.
 */
export const privateRunHealthFindingAction = health("runHealthFindingAction");

/**
 * As for health, the JSON transport comes first and the one from identityOkTransport second. The
 * operations choose between them by position, so swapping the two would change what callers
 * receive.
 */
const backups = boundTo((identity: RequestIdentity) =>
  createPrivateBackupOperations(identityJsonTransport(identity), identityOkTransport(identity)),
);
export const privateReadBackupStatus = backups("readBackupStatus");
/**
 * The action decides method, path and transport together. "settings" is a PUT through the second
 * transport and "authorize" a POST through the JSON one, so the result differs in kind. An object
 * { deletePrevious: "b1" } posts to /v1/backups/restore/previous/b1/delete.
 */
export const privateSendBackupAction = backups("sendBackupAction");
export const privateRestoreFromBackup = backups("restoreFromBackup");
export const privateSaveS3BackupSettings = backups("saveS3BackupSettings");

/**
 * The binding is a server URL, not an identity, and unlike desktopAt it may not be null.
 */
const firstRunRestore = boundTo((baseUrl: string) =>
  createPrivateFirstRunRestoreOperations(firstRunRestoreTransport(baseUrl)),
);
export const privateProbeFirstRunRestore = firstRunRestore("probeFirstRunRestore");
/**
 * After the URL come the step, the body and the headers, and all three are required. The step
 * becomes the last segment of the path.
 */
export const privateSendFirstRunRestore = firstRunRestore("sendFirstRunRestore");
/**
 * Reads from /v1/backups/restore/status/ followed by the restore id, which lies outside the
 * first-run path that the other two use.
 */
export const privateReadRestoreOutcome = firstRunRestore("readRestoreOutcome");

// Machine media

const machineMedia = createPrivateMachineMediaOperations(requestJson);
/**
 * One family over requestJson serves all callers, so none of these takes an identity.
 */
export const privateReadComputerTakeover = machineMedia.readComputerTakeover;
export const privateStopComputerRun = machineMedia.stopComputerRun;
export const privateListMachineMediaStreams = machineMedia.listMachineMediaStreams;
export const privateStopMediaStream = machineMedia.stopMediaStream;

// QA

const qa = boundTo((identity: RequestIdentity) =>
  createPrivateQaOperations(identityJsonTransport(identity)),
);
export const privateAuthorizeStudioExport = qa("authorizeStudioExport");
export const privateGetStudioTake = qa("getStudioTake");
export const privateStudioQaCommand = qa("studioQaCommand");
export const privateGetQaReadiness = qa("getQaReadiness");
export const privateListQaDrafts = qa("listQaDrafts");
/**
 * The offset defaults to 0 and the limit to 64, and an empty search text is left out: screen s
 * with query "" sends offset=0&limit=64&screenId=s.
 */
export const privateGetQaDraftMapSources = qa("getQaDraftMapSources");
export const privateGetQaDraft = qa("getQaDraft");
export const privateCreateQaDraft = qa("createQaDraft");
export const privateDecideQaDraft = qa("decideQaDraft");
export const privateGenerateQaPackage = qa("generateQaPackage");
/**
 * Unlike the search text for map sources, an empty generation is still sent, as generation=. Pass
 * undefined to leave it out. A page at offset 40 with 20 entries sends offset=40&limit=20.
 */
export const privateGetSourceMapPage = qa("getSourceMapPage");
export const privateGetSourceMapPassage = qa("getSourceMapPassage");

/**
 * These two build paths, so they take pathOnlyTransport and no identity.
 */
const qaPaths = createPrivateQaOperations(pathOnlyTransport);
export const privateSourceMapBenchmarkPreflightPath = qaPaths.sourceMapBenchmarkPreflightPath;
export const privateStudioTakeAssetPath = qaPaths.studioTakeAssetPath;

// Line pipelines

const lines = boundTo((identity: RequestIdentity) =>
  createPrivateLineOperations(identityJsonTransport(identity)),
);
/**
 * The string is the family's own method name and the export adds "Line" to it. Renaming a method
 * in the family stops this from compiling until the string follows.
 */
export const privateListLinePipelines = lines("listPipelines");
export const privateGetLinePipeline = lines("getPipeline");
export const privateSaveLinePipeline = lines("savePipeline");
export const privateDeleteLinePipeline = lines("deletePipeline");
export const privateTriggerLineRun = lines("triggerRun");
export const privateListLineRuns = lines("listRuns");
export const privateGetLineRun = lines("getRun");
/**
 * Offset and limit are brought into range before sending: -5 becomes after=0 and 0.5 becomes
 * limit=1. The project id goes in the query, not in the path.
 */
export const privateGetLineStageLog = lines("getStageLog");
export const privateCancelLineRun = lines("cancelRun");
/**
 * The decision is a path segment, so a value containing a slash or a question mark is rejected.
 */
export const privateDecideLineStage = lines("decideStage");
export const privatePlanResumeLineRun = lines("planResumeRun");
export const privateResumeLineRun = lines("resumeRun");
/**
 * A forced retry adds force=true to the query. Without the flag the parameter is absent, and the
 * body is {} in both cases.
 */
export const privateRetryLineStage = lines("retryStage");
export const privateSettleLineStageLost = lines("settleLostStage");
export const privateListLineWorkers = lines("listWorkers");
export const privateListLineSecrets = lines("listSecrets");
export const privatePutLineSecret = lines("putSecret");
export const privateIssueLineAgentToken = lines("issueAgentToken");
export const privateSetLineWorkerDraining = lines("setWorkerDraining");
export const privateGetMachineLineWorker = lines("getMachineWorker");
export const privateSetMachineLineWorker = lines("setMachineWorker");

// Connections: a response that arrives after the account changed is dropped

const shiftConnections = createPrivateConnectionOperations(shiftTransport(), requestOk);
/**
 * These share one family made at load, and its shiftTransport gets no identity. The three
 * functions further down accept one and build a family per call.
 */
export const privateGetConnection = shiftConnections.getConnection;
export const privateListConnectionProviders = shiftConnections.listConnectionProviders;
export const privateStartConnection = shiftConnections.startConnection;
/**
 * An empty list of scopes is the same as none: [] sends {}, while ["repo"] sends { scopes:
 * ["repo"] }.
 */
export const privateReconnectConnection = shiftConnections.reconnectConnection;
export const privateRevokeConnection = shiftConnections.revokeConnection;
export const privateGetConnectionFlow = shiftConnections.getConnectionFlow;
export const privateCancelConnectionFlow = shiftConnections.cancelConnectionFlow;
export const privateListOAuthApps = shiftConnections.listOAuthApps;
export const privateCreateOAuthApp = shiftConnections.createOAuthApp;
export const privateUpdateOAuthApp = shiftConnections.updateOAuthApp;
export const privateTestOAuthApp = shiftConnections.testOAuthApp;
export const privateProbeMcpServerAuth = shiftConnections.probeMcpServerAuth;
export const privateBindMcpConnection = shiftConnections.bindMcpConnection;
export const privateUnbindMcpConnection = shiftConnections.unbindMcpConnection;
/**
 * The kind is set last, so a body with kind "oauth" still goes out as "apikey". The body reaches
 * the transport as a value, and turning it into text is the transport's work.
 */
export const privateCreateApiKeyConnection = shiftConnections.createApiKeyConnection;

/**
 * The identity is optional and comes last, unlike in the boundTo groups. Leaving it out gives
 * shiftTransport undefined, as for the shared family above.
 */
export function privatePreviewNativeDependencies(
  extensionId: string,
  identity?: ShiftRequestIdentity | null,
): Promise<unknown> {
  return shiftConnectionsOf(identity).previewNativeDependencies(extensionId);
}

export function privateActivateNativeDependencies(
  extensionId: string,
  body: unknown,
  identity?: ShiftRequestIdentity | null,
): Promise<unknown> {
  return shiftConnectionsOf(identity).activateNativeDependencies(extensionId, body);
}

export function privateGrantCapability(
  body: unknown,
  identity?: ShiftRequestIdentity | null,
): Promise<unknown> {
  return shiftConnectionsOf(identity).grantCapability(body);
}

/**
 * Builds a new family for each call so that one caller's identity is not kept for the next. As a
 * function declaration it is hoisted, so the functions above may use it.
 */
function shiftConnectionsOf(identity: ShiftRequestIdentity | null | undefined) {
  return createPrivateConnectionOperations(shiftTransport(identity), requestOk);
}

// These three use whichever account is signed in when they are sent

const connections = createPrivateConnectionOperations(connectionJsonTransport, requestOk);
/**
 * An empty second argument is dropped and the body is then {}. This request goes through
 * requestOk, not through connectionJsonTransport.
 */
export const privateConnectMcpServer = connections.connectMcpServer;
export const privateCompleteConnectionFlow = connections.completeConnectionFlow;
export const privateDeleteConnection = connections.deleteConnection;

// Tools

const tools = boundTo((owner: ToolsOwner) => createPrivateToolsOperations(toolsTransport(owner)));
/**
 * The owner selects the transport and does not reach the operation. The operation's own first
 * argument goes into the path, where ".." is rejected.
 */
export const privateListToolsCommands = tools("listToolsCommands");
export const privateOpenToolsView = tools("openToolsView");
export const privatePollToolsViewEvents = tools("pollToolsViewEvents");
export const privateInvokeToolsViewHandler = tools("invokeToolsViewHandler");
export const privatePopToolsViewNavigation = tools("popToolsViewNavigation");
export const privateReplyToolsViewRequest = tools("replyToolsViewRequest");
export const privateCloseToolsView = tools("closeToolsView");
export const privateListToolsCatalogue = tools("listToolsCatalogue");
export const privateGetToolsPendingGrants = tools("getToolsPendingGrants");
export const privateDecideToolsGrants = tools("decideToolsGrants");
export const privateRevokeToolsGrants = tools("revokeToolsGrants");
export const privateSetToolsAccountChoice = tools("setToolsAccountChoice");
export const privateClearToolsAccountChoice = tools("clearToolsAccountChoice");
export const privateListToolsConnections = tools("listToolsConnections");
export const privateBindToolsConnection = tools("bindToolsConnection");
/**
 * The key is a path segment and the provider a query value, with a space written as %20: k/1 and
 * "git hub" give bindings/k%2F1?provider=git%20hub.
 */
export const privateUnbindToolsConnection = tools("unbindToolsConnection");
