/*
 * Drives UpdateConnection with a transport whose creation and connection are held open by two
 * separate promises. A test can therefore call or stop the connection between those steps and
 * count what was created and stopped.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, test, vi } from "vitest";
import { SyncClientCore } from "../clientCore";
import { advance, createTestSyncClient } from "../testing/testSyncClient";
import { UpdateConnection } from "./updateConnection";

async function slowConnection() {
  const { deps } = await createTestSyncClient();
  const [made, connected] = [deferred(), deferred()];
  const unsubscribe = vi.fn();
  const transport = {
    onUpdate: () => unsubscribe,
    start: vi.fn(),
    waitUntilConnected: () => connected.promise,
    stop: vi.fn(),
  };
  // Each call gives the same transport object, so the stop counts below cover both attempts
  // together.
  const create = vi.fn(() => made.promise.then(() => transport));
  const connection = new UpdateConnection(
    new SyncClientCore({ ...deps, updateTransport: { create } }, vi.fn()),
    { onUpdate: vi.fn(), onEphemeral: vi.fn(), onReconnect: vi.fn() },
  );
  return { connection, create, made, connected, transport, unsubscribe };
}

test("overlapping calls make one transport, and all wait until it is connected", async () => {
  const { connection, create, made, connected } = await slowConnection();
  const onReady = vi.fn();
  void connection.ensureUpdateTransport().then(onReady);
  void connection.ensureUpdateTransport().then(onReady);
  made.resolve();
  await advance();
  // The transport is attached by now but not connected, so this call has to join the running
  // attempt.
  void connection.ensureUpdateTransport().then(onReady);
  await advance();
  expect(onReady).not.toHaveBeenCalled();
  connected.resolve();
  await advance();
  expect(onReady).toHaveBeenCalledTimes(3);
  expect(create).toHaveBeenCalledTimes(1);
});

test("a transport stopped while it connects is stopped again afterwards, and is not reused", async () => {
  const { connection, create, made, connected, transport, unsubscribe } = await slowConnection();
  void connection.ensureUpdateTransport();
  made.resolve();
  await advance();
  connection.stopUpdateTransport();
  expect(unsubscribe).toHaveBeenCalledTimes(1);
  void connection.ensureUpdateTransport();
  expect(create).toHaveBeenCalledTimes(2);
  // The stop above has already called this mock; clearing it leaves only the late stop to count.
  transport.stop.mockClear();
  // Both attempts resume here. The first finds itself outdated and closes its transport, while the
  // second is current and stops nothing.
  connected.resolve();
  await advance();
  expect(transport.stop).toHaveBeenCalledTimes(1);
});
