/** Test hosts that record what a launch sends, with or without an embedded runtime. */
import {
  TARGET_OPERATION_LLM_MODELS,
  TARGET_OPERATION_SESSION_RESUME,
  TARGET_OPERATION_SESSION_START,
} from "@zanvo/zoda/host/targetOperations";
import type { ZanvoZodaTargetRuntime } from "@zanvo/zoda/host/targetRuntime";
import { setTestHost, type TestHostOptions } from "@zanvo/zoda/host/testing/testHost";
import { parseJson } from "@zanvo/zoda/lib/records";

export function setRecordingHost(
  respond: (path: string) => Response | Promise<Response>,
  options?: TestHostOptions,
) {
  const requests: { path: string; body: unknown }[] = [];
  const host = setTestHost({
    ...options,
    answer(path, { body }) {
      requests.push({ path, body: parseJson(String(body)) });
      return respond(path);
    },
  });
  return { host, requests };
}

export function respondWith(status: number, body: unknown = {}): () => Response {
  return () => Response.json(body, { status });
}

/** A host whose account is cleared while the body of its response is being read. */
export function setHostClearedDuringRead(body: object): void {
  const { host } = setRecordingHost(() =>
    Object.assign(Response.json(body), {
      async json() {
        host.store.getSnapshot().clearAccountData();
        return body;
      },
    }),
  );
}

/** The runtime serves the environment "embedded" on the machine "phone". */
export function setEmbeddedHost(runtime: ZanvoZodaTargetRuntime) {
  const embeddedTarget = { executionEnvironmentId: "embedded", machineId: "phone" };
  const recording = setRecordingHost(respondWith(500), {
    targetRuntime: { embeddedTarget, ...runtime },
  });
  const operations = {
    [TARGET_OPERATION_SESSION_START]: true,
    [TARGET_OPERATION_SESSION_RESUME]: true,
    [TARGET_OPERATION_LLM_MODELS]: true,
  };
  const runtimeState = {
    kind: "browser-sandbox",
    phase: "ready",
    updatedAt: 0,
    capabilities: { operations },
  } as const;
  recording.host.store.getSnapshot().applyMachines([{ id: "phone", runtimeState }]);
  return recording;
}
