/*
 * Builds the requests that read or stop computer use on a machine and that list or stop its media
 * streams, all through one transport.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateMachineMediaOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  return {
    readComputerTakeover: async (machineId: string) =>
      send(requestPath`/v1/machines/${machineId}/computer/takeover`),
    // The path names only the machine. The run to stop is the `id` in the body, next to the fixed
    // action.
    stopComputerRun: async (machineId: string, runId: string) =>
      send(
        requestPath`/v1/machines/${machineId}/computer/takeover/act`,
        withJson("POST", { id: runId, action: "stop" }),
      ),
    listMachineMediaStreams: async (machineId: string) =>
      send(requestPath`/v1/machines/${machineId}/media/streams`),
    // Needs no machine id, unlike the listing above: the stream id alone addresses the stream.
    stopMediaStream: async (streamId: string) =>
      send(requestPath`/v1/media/streams/${streamId}/stop`, { method: "POST" }),
  };
}
