/*
 * Builds the requests to a machine's Tools host and those that manage connections. Commands,
 * views, grants and account choices all go through `call`, which posts a method name and
 * parameters to one RPC path per machine. Connection operations use their own paths through
 * `send`, and there the machine, where it matters, is a field of the body.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

/** The body of every request to a machine's Tools host. */
interface ToolsRpcRequest {
  /**
   * Selects the operation, since the URL is the same for all calls to one machine.
   */
  readonly method: string;
  /**
   * An operation without parameters passes `{}`, so the field is always present in the JSON.
   */
  readonly params: object;
}

export function createPrivateToolsOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  /** Makes an RPC call to the machine's Tools host. */
  const call = async (
    machineId: string,
    method: string,
    params: object,
    signal?: AbortSignal,
  ): Promise<Result> =>
    send(
      requestPath`/v1/machines/${machineId}/tools-rpc`,
      withJson("POST", { method, params } satisfies ToolsRpcRequest, signal),
    );

  return {
    // Not marked async, but still returns a promise because `call` is async. That also turns an
    // error while building the path into a rejection.
    listToolsCommands: (machineId: string, signal?: AbortSignal) =>
      call(machineId, "tools.commands.list", {}, signal),
    listToolsCatalogue: (machineId: string, signal?: AbortSignal) =>
      call(machineId, "tools.catalogue.list", {}, signal),

    openToolsView: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.view.open", params, signal),
    // Makes a single request and does not loop; the caller repeats it and supplies any position in
    // `params`.
    pollToolsViewEvents: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.view.events", params, signal),
    invokeToolsViewHandler: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.view.invoke", params, signal),
    // Pop and close take the same arguments and differ only in the method name, so the compiler
    // would not notice a mix-up.
    popToolsViewNavigation: (machineId: string, viewId: string, signal?: AbortSignal) =>
      call(machineId, "tools.view.pop", { viewId }, signal),
    replyToolsViewRequest: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.view.reply", params, signal),
    closeToolsView: (machineId: string, viewId: string, signal?: AbortSignal) =>
      call(machineId, "tools.view.close", { viewId }, signal),

    getToolsPendingGrants: (machineId: string, extensionId: string, signal?: AbortSignal) =>
      call(machineId, "tools.grants.pending", { extensionId }, signal),
    decideToolsGrants: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.grants.decide", params, signal),
    revokeToolsGrants: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.grants.revoke", params, signal),

    setToolsAccountChoice: (machineId: string, params: object, signal?: AbortSignal) =>
      call(machineId, "tools.accounts.set", params, signal),
    // Wraps its two ids into `params` itself, whereas `setToolsAccountChoice` forwards an object
    // the caller has built.
    clearToolsAccountChoice: (
      machineId: string,
      extensionId: string,
      provider: string,
      signal?: AbortSignal,
    ) => call(machineId, "tools.accounts.clear", { extensionId, provider }, signal),

    // Asks for up to 200 connections in one request and offers no way to ask for more.
    listToolsConnections: async (signal?: AbortSignal) =>
      send("/v1/connections?limit=200", { signal }),
    // The binding key is the address, and the connection and machine are the content.
    bindToolsConnection: async (
      bindingKey: string,
      connectionId: string,
      machineId: string,
      signal?: AbortSignal,
    ) =>
      send(
        requestPath`/v1/connections/tools/bindings/${bindingKey}`,
        withJson("PUT", { connectionId, machineId }, signal),
      ),
    unbindToolsConnection: async (bindingKey: string, provider: string, signal?: AbortSignal) => {
      const binding = requestPath`/v1/connections/tools/bindings/${bindingKey}`;
      // The provider goes into the query, since this DELETE has no body. It is escaped by hand
      // because it is added after the tagged path.
      return send(`${binding}?provider=${encodeURIComponent(provider)}`, {
        method: "DELETE",
        signal,
      });
    },
  };
}
