/*
 * Runs the phone's tunnel client against a computer channel in one process, with no network
 * between them. What the phone sends lands as text in `sent`, or in `refused` while `isConnected`
 * is false, and a test hands it to `computer.receive`. What the computer sends waits in `outbox`,
 * so that a test can deliver it late, twice, altered or out of order. These queues are reset
 * before each test, and a test that exchanges frames must first complete the handshake, usually
 * through `openAuthenticated`. Rejections show up as calls of `report` or as a rejected
 * `authenticated` promise.
 */
import { createTunnelTransportForChannel } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { createListeners } from "@zanvo/zoda/lib/store";
import { cryptoReady, exchangeSecret, openAead, sealAead } from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type ComputerChannel,
  createComputerChannel,
  createExchangeKeyPair,
} from "../../dev/platform/pairedComputerChannel";
import { createExchanges } from "../../dev/platform/pairedComputerExchanges";
import { pairedBinding } from "./nativeExactPeerTunnel";
import {
  asBinaryFrame,
  createProtectedTunnelClient,
  type ProtectedTunnelBinding,
  type ProtectedTunnelClient,
} from "./protectedTunnelChannel";
import { decodeKey } from "./tunnel/nativeExactPeerTunnelMachine";
import { readWelcome } from "./tunnel/protectedTunnelChannelHandshake";
import { deriveX25519SharedSecret } from "./x25519";

// Spying keeps the real implementations but records arguments and results, which is how later
// tests get hold of keys that the client never exposes.
vi.mock("@zanvo/zoda/platform/crypto", { spy: true });
vi.mock("./tunnel/protectedTunnelChannelHandshake", { spy: true });

const phoneKeys = createExchangeKeyPair();
const machineKeys = createExchangeKeyPair();
/**
 * These ids equal the ones given to the computer channel in `beforeEach`, so both ends agree on
 * the binding unless a test changes the phone's copy.
 */
const binding = pairedBinding("phone", "machine", "room");

/**
 * Only `data` goes through `btoa`, which throws on characters above 255. The id is plain JSON text
 * and may hold any character.
 */
const frame = (id: string, data = ""): Uint8Array<ArrayBuffer> =>
  new TextEncoder().encode(JSON.stringify({ t: "sse", id, dataB64: btoa(data) }));

/**
 * A mesh whose only peer is the computer. Its messages wait in `outbox` until the test delivers
 * them.
 */
let peerListeners = createListeners<[string, never]>();
let messageListeners = createListeners<[string, Uint8Array<ArrayBuffer>]>();
/**
 * Drives both the peer list and the result of `send`. Changing it announces nothing, so a test
 * must also emit on `peerListeners` to simulate a connection.
 */
let isConnected = true;
let sent: string[] = [];
let refused: string[] = [];
let outbox: Uint8Array[] = [];
let onFrame = vi.fn<(frame: Uint8Array) => void>();
let computer: ComputerChannel;
const report = vi.fn<(message: string, error?: unknown) => void>();
const opened: ProtectedTunnelClient[] = [];

/**
 * Emits a fresh copy each time, so a test can deliver the same array again whatever the client did
 * to the bytes it received.
 */
const deliver = (message: Uint8Array | string, from = "machine"): void =>
  messageListeners.emit(from, Uint8Array.from(Buffer.from(message)));
const deliverAll = (): void => {
  // The queue is emptied before the first delivery, so anything the computer sends in response
  // waits for the next call.
  for (const message of outbox.splice(0)) deliver(message);
};

beforeEach(async () => {
  await cryptoReady();
  vi.spyOn(console, "info").mockReturnValue(undefined);
  peerListeners = createListeners();
  messageListeners = createListeners();
  isConnected = true;
  sent = [];
  refused = [];
  outbox = [];
  report.mockClear();
  onFrame = vi.fn();
  computer = createComputerChannel({
    roomId: "room",
    machineId: "machine",
    exchangeKeys: machineKeys,
    clientDeviceId: "phone",
    clientExchangePublicKey: () => phoneKeys.publicKey,
    send: (message) => outbox.push(Uint8Array.from(message)),
    onFrame: (received) => onFrame(received),
  });
});

afterEach(() => {
  vi.useRealTimers();
  // Closing twice is harmless, so clients that a test has already closed can stay in the list.
  for (const client of opened.splice(0)) client.close();
});

/**
 * Overrides fields of the phone's binding only; the computer keeps its own ids. Without
 * `timeoutMs` the client applies its default limit.
 */
async function open(changes: Partial<ProtectedTunnelBinding> = {}, timeoutMs?: number) {
  const client = await createProtectedTunnelClient({
    peerMesh: {
      onPeer: peerListeners.subscribe,
      onMessage: messageListeners.subscribe,
      getConnectedPeers: () => (isConnected ? ["machine"] : []),
      send(_deviceId, message) {
        // `false` is the one result that the client treats as a failed send.
        (isConnected ? sent : refused).push(message as string);
        // Another program's mesh may return nothing for what it has sent.
        return isConnected ? undefined : false;
      },
    },
    machineDeviceId: "machine",
    binding: { ...binding, ...changes },
    clientExchangePrivateKey: decodeKey(phoneKeys.privateKey),
    machineExchangePublicKey: decodeKey(machineKeys.publicKey),
    onError: report,
    timeoutMs,
  });
  opened.push(client);
  return client;
}

/**
 * The order matters: the computer must read the hello before it has a welcome to deliver, and
 * `authenticated` settles only after that welcome is verified.
 */
async function openAuthenticated(): Promise<ProtectedTunnelClient> {
  const client = await open();
  await greetComputer();
  deliverAll();
  await client.authenticated;
  return client;
}

/**
 * Waits because the hello is written asynchronously after the client is created. Taking it out
 * leaves `sent` empty, so the next entry there is the first encrypted frame.
 */
async function greetComputer(): Promise<void> {
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  computer.receive(Buffer.from(sent.pop() ?? ""));
}

/** Collects the frames that the client emits. */
function listen(client: ProtectedTunnelClient): string[] {
  const received: string[] = [];
  client.onData((message) => received.push(Buffer.from(message as Uint8Array).toString()));
  return received;
}

const text = (message: Uint8Array): string => Buffer.from(message).toString();

test("each end decrypts what the other encrypted", async () => {
  const client = await openAuthenticated();
  const received = listen(client);
  // The second id has 100 characters but takes 200 bytes in UTF-8, so a length counted in
  // characters instead of bytes would show up here.
  for (const id of ["1", "ü".repeat(100)]) {
    client.send(frame(id));
    computer.receive(Buffer.from(sent.shift() ?? ""));
    expect(onFrame.mock.lastCall?.[0]).toEqual(frame(id));
    computer.send(frame(id), id);
    deliverAll();
    expect(received.shift()).toBe(text(frame(id)));
  }
  expect(report).not.toHaveBeenCalled();
});

test("a 1 MB request and a 10 MB response arrive intact", async () => {
  // Values wrap modulo 256, for example index 9 gives 279, stored as 23. The factor is odd, so
  // each run of 256 bytes holds every value once and a shifted or missing piece changes the
  // comparison.
  const question = new Uint8Array(1e6).map((_, index) => index * 31);
  const answer = new Uint8Array(1e7).map((_, index) => index * 17);
  const client = await openAuthenticated();
  const exchanges = createExchanges({
    services: [
      {
        async fetch(request) {
          const body = new Uint8Array(await request.arrayBuffer());
          // The answer is given only for an identical body, so a damaged request cannot lead to a
          // passing test.
          return Buffer.compare(body, question) === 0 ? new Response(answer) : null;
        },
      },
    ],
    serverUrl: "http://machine",
    // Delivers each frame as soon as it is sealed, since nothing else empties the outbox while the
    // response is streaming.
    send(tunnelFrame, exchangeId) {
      computer.send(tunnelFrame, exchangeId);
      deliverAll();
    },
    drained: async () => undefined,
  });
  onFrame.mockImplementation(exchanges.receive);

  const transport = createTunnelTransportForChannel(client);
  const answering = transport.fetch("/", { method: "POST", body: question });
  // The request is split over 32 messages. The loop below walks `sent` once, so they must all be
  // there before it starts.
  await vi.waitFor(() => expect(sent).toHaveLength(32));
  for (const message of sent) computer.receive(Buffer.from(message));
  const received = await (await answering).arrayBuffer();
  expect(Buffer.compare(new Uint8Array(received), answer)).toBe(0);
});

test("reordered frames are delivered in order, replayed and forged ones are dropped", async () => {
  const client = await openAuthenticated();
  const received = listen(client);
  for (const id of ["1", "2", "3"]) computer.send(frame(id), id);
  const [first, second, third] = outbox.splice(0) as [Uint8Array, Uint8Array, Uint8Array];

  // Frame 2 is held back because frame 1 is missing. Its second copy already counts as a replay,
  // although nothing has been emitted yet.
  deliver(second);
  deliver(second);
  expect(received).toEqual([]);
  expect(report).toHaveBeenLastCalledWith(
    "Protected tunnel rejected a daemon frame.",
    new Error("The daemon sent a replayed protected frame."),
  );
  // Frame 1 releases both 1 and 2, which is why two frames have been received further down. Its
  // repeat is the second report.
  deliver(first);
  deliver(first);
  expect(report).toHaveBeenCalledTimes(2);

  const forged = third.slice();
  forged[forged.length - 1] = (forged.at(-1) ?? 0) ^ 1;
  deliver(forged);
  // The sequence number is part of the authenticated data.
  const renumbered = third.slice();
  // Byte 8 belongs to the sequence number, so this turns frame 3 into frame 4 without touching the
  // ciphertext.
  renumbered[8] = 4;
  deliver(renumbered);
  expect(report).toHaveBeenLastCalledWith(
    "Protected tunnel rejected a daemon frame.",
    new Error("The daemon protected frame is not authenticated."),
  );
  // The bytes are genuine and would be accepted from the machine, so the count staying at two
  // shows that the sender is checked.
  deliver(third, "another peer");
  expect(received).toHaveLength(2);
  // Frame 3 is still accepted, because the altered copies failed decryption before their number
  // reached the receive window.
  deliver(third);
  expect(received).toEqual(["1", "2", "3"].map((id) => text(frame(id))));
});

test("a frame from another tunnel does not decrypt", async () => {
  await openAuthenticated();
  computer.send(frame("1"), "1");
  const [foreign] = outbox.splice(0) as [Uint8Array];

  sent = [];
  const client = await openAuthenticated();
  const received = listen(client);
  // The first client is still open on the same mesh and gets this frame too. The listener belongs
  // to the second client, whose keys and binding hash come from its own handshake.
  deliver(foreign);
  expect(received).toEqual([]);
  expect(report.mock.lastCall?.[1]).toEqual(
    new Error("The daemon protected frame is not authenticated."),
  );
});

test("a frame's payload must match the exchange id it was encrypted for", async () => {
  const client = await openAuthenticated();
  const received = listen(client);
  // All three frames are properly encrypted, so they pass authentication and are refused only when
  // the decrypted payload is inspected. The first is sealed for exchange 2 but names exchange 1.
  computer.send(frame("1"), "2");
  computer.send(new TextEncoder().encode('{"t":"ping","id":"1"}'), "1");
  computer.send(new TextEncoder().encode("nothing"), "1");
  deliverAll();
  expect(received).toEqual([]);
  expect(report.mock.calls.map(([, error]) => (error as Error).message)).toEqual([
    "The daemon protected frame does not match its exchange id.",
    "Protected tunnel payload has an unknown frame type.",
    "Protected tunnel payload must be a valid tunnel frame.",
  ]);
});

test.each([
  [{ direction: "client-to-machine" }, "The daemon sent an incorrectly bound protected frame."],
  [{ protocolVersion: 4 }, "The daemon sent an incorrectly bound protected frame."],
  [{ streamId: "a\n" }, "Protected tunnel frame has an invalid exchange id."],
  [{ nonce: "" }, "Protected tunnel contains invalid base64."],
  [{ nonce: "AAAA" }, "Protected tunnel contains invalid key material."],
  [{ sequence: "1" }, "The daemon protected frame is not authenticated."],
])("a text frame with %j is dropped", async (changes, message) => {
  const client = await openAuthenticated();
  const received = listen(client);
  computer.send(frame("1"), "1");
  // The computer sends a binary frame. Its nonce and ciphertext are repackaged here as a text
  // frame, which the client also has to accept.
  const sealed = asBinaryFrame(Uint8Array.from(outbox.splice(0)[0] ?? []));
  const fields = {
    type: "auth-v3-channel-frame",
    protocolVersion: 3,
    direction: "machine-to-client",
    sequence: 1,
    streamId: "1",
    nonce: encodeBase64(sealed?.nonce ?? new Uint8Array()),
    ciphertext: encodeBase64(sealed?.ciphertext ?? new Uint8Array()),
  };
  deliver(JSON.stringify({ ...fields, ...changes }));
  expect(report.mock.lastCall?.[1]).toEqual(new Error(message));
  // The unchanged fields are accepted afterwards, which proves that the change alone caused the
  // rejection and that the dropped frame did not use up sequence number 1.
  deliver(JSON.stringify(fields));
  expect(received).toEqual([text(frame("1"))]);
});

test.each([
  [50, [1], "The daemon sent a truncated binary protected frame."],
  [51, [1], "The daemon sent a malformed binary protected frame."],
  [51, [1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1], "The daemon sent a malformed binary protected frame."],
])(
  "a binary frame of %i bytes that begins with %j fails the handshake",
  async (length, start, message) => {
    const client = await open();
    // Bytes beyond `start` are zero. No traffic keys exist yet, so the parsing error ends the
    // handshake, where after authentication it would only be reported.
    deliver(Uint8Array.from({ length }, (_, index) => start[index] ?? 0));
    await expect(client.authenticated).rejects.toThrow(message);
  },
);

test("a forged welcome is reported and the machine's real welcome is still accepted", async () => {
  const client = await open();
  await greetComputer();
  const [welcome] = outbox.splice(0) as [Uint8Array];
  const forged = { ...JSON.parse(text(welcome)), mac: encodeBase64(new Uint8Array(32)) };
  deliver(JSON.stringify(forged));
  // The check of the MAC is asynchronous, so the report comes some time after the delivery. The
  // handshake stays pending meanwhile.
  await vi.waitFor(() =>
    expect(report).toHaveBeenCalledWith(
      "Ignored an unauthenticated daemon protected-channel acknowledgement.",
      expect.any(Error),
    ),
  );
  expect(client.isAuthenticated).toBe(false);

  const { binding: echoed } = forged;
  // The echoed capabilities may come in any order, so reversing them must not count as another
  // binding.
  const reordered = { ...echoed, capabilities: echoed.capabilities.toReversed() };
  deliver(JSON.stringify({ ...JSON.parse(text(welcome)), binding: reordered }));
  await client.authenticated;
  expect(console.info).toHaveBeenLastCalledWith("[tunnel-features] bin1");
});

test("a recorded welcome does not authenticate a later handshake", async () => {
  const earlier = await open();
  await greetComputer();
  earlier.close();

  const client = await open();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // The outbox still holds the welcome for the closed client. It answers that client's nonce,
  // while the new hello carries a fresh one, so verification fails.
  deliverAll();
  await vi.waitFor(() =>
    expect(report).toHaveBeenCalledWith(
      "Ignored an unauthenticated daemon protected-channel acknowledgement.",
      expect.any(Error),
    ),
  );
  expect(client.isAuthenticated).toBe(false);
});

test("a welcome that arrives after the time limit does not open the channel", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const client = await open();
  await greetComputer();
  // Fires the handshake limit before the welcome is delivered. The client still reads the late
  // welcome and derives keys from it, and must then wipe them instead of using them.
  vi.runOnlyPendingTimers();
  deliverAll();
  const lateKeys = await vi.mocked(readWelcome).mock.results.at(-1)?.value;
  const wiped = new Uint8Array(32);
  await vi.waitFor(() => expect(lateKeys).toEqual({ send: wiped, receive: wiped }));
  expect(client.isAuthenticated).toBe(false);
});

test("every frame is encrypted with a new nonce", async () => {
  const client = await openAuthenticated();
  client.send(frame("1"));
  client.send(frame("1"));
  expect(new Set(sent.map((message) => JSON.parse(message).nonce)).size).toBe(2);
});

test("a machine key that gives an all-zero shared secret is rejected", () => {
  // With a low-order public key the result is the same for every private key, so the shared secret
  // would prove nothing about either end.
  const lowOrderPoint = new Uint8Array(32);
  expect(() => deriveX25519SharedSecret(decodeKey(phoneKeys.privateKey), lowOrderPoint)).toThrow(
    "The Auth V3 protected tunnel rejected an invalid X25519 shared secret.",
  );
});

test.each([
  ["cipher suite", { suite: "none" }],
  ["room", { binding: { ...binding, roomId: "elsewhere" } }],
  ["capability", { binding: { ...binding, capabilities: binding.capabilities.with(0, "other") } }],
  ["number of capabilities", { binding: { ...binding, capabilities: [] } }],
])("a welcome with another %s fails the handshake", async (_what, changes) => {
  const client = await open();
  await greetComputer();
  const welcome = JSON.parse(text(outbox.splice(0)[0] as Uint8Array));
  // These mismatches make `readWelcome` throw, which ends the handshake, whereas a wrong MAC is
  // only reported and leaves it waiting.
  deliver(JSON.stringify({ ...welcome, ...changes }));
  await expect(client.authenticated).rejects.toThrow("does not match this ticket binding");
});

test("the computer receives one hello, and accepts none for another tunnel", async () => {
  isConnected = false;
  await open({ roomId: "elsewhere" });
  isConnected = true;
  peerListeners.emit("somebody", undefined as never);
  peerListeners.emit("machine", undefined as never);
  // The second announcement comes while the first hello is still being written, and must not start
  // another one.
  peerListeners.emit("machine", undefined as never);
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(() => computer.receive(Buffer.from(sent[0] ?? ""))).toThrow("for another tunnel");
});

test("a hello that could not be sent is retried when the peer is next announced", async () => {
  isConnected = false;
  const client = await open();
  peerListeners.emit("machine", undefined as never);
  // The refusal has to happen before the connection is restored, or the first hello would simply
  // go out and no retry would be tested.
  await vi.waitFor(() => expect(refused).toHaveLength(1));
  isConnected = true;
  peerListeners.emit("machine", undefined as never);
  await greetComputer();
  deliverAll();
  await client.authenticated;
});

test("a frame that could not be sent does not consume a sequence number", async () => {
  const client = await openAuthenticated();
  isConnected = false;
  expect(() => client.send(frame("1"))).toThrow("The machine is not connected.");
  isConnected = true;
  // The refused frame was sealed with number 1 and this one uses number 1 again, so the computer
  // sees no gap.
  client.send(frame("2"));
  computer.receive(Buffer.from(sent[0] ?? ""));
  expect(onFrame).toHaveBeenCalledExactlyOnceWith(frame("2"));
});

test("the handshake fails on timeout or when the channel closes", async () => {
  const late = await open({}, 10);
  await expect(late.authenticated).rejects.toThrow(
    "Timed out waiting for the daemon protected-channel handshake.",
  );

  const client = await open();
  expect(() => client.send(frame("1"))).toThrow("Protected tunnel handshake is incomplete.");
  client.close();
  await expect(client.authenticated).rejects.toThrow("Protected tunnel is closed.");
  expect(() => client.send(frame("1"))).toThrow("Protected tunnel is closed.");
});

test("closing wipes every key", async () => {
  const client = await openAuthenticated();
  client.send(frame("1"));
  // The spy keeps a reference to the key array, not a copy, so a later wipe is visible through it.
  // It is read before the computer seals anything, which might replace the last recorded call.
  const sendKey = vi.mocked(sealAead).mock.lastCall?.[3];
  computer.send(frame("1"), "1");
  deliverAll();
  const receiveKey = vi.mocked(openAead).mock.lastCall?.[3];
  const sharedSecret = vi.mocked(exchangeSecret).mock.results.at(-1)?.value;
  const keys = [sendKey, receiveKey, sharedSecret];
  const wiped = new Uint8Array(32);
  for (const key of keys) expect(key).not.toEqual(wiped);
  client.close();
  expect(keys).toEqual([wiped, wiped, wiped]);
});

test("a binding must be unexpired and name the machine being dialled", async () => {
  // An expiry equal to the current time already counts as expired. Creation itself rejects here,
  // so there is no client whose `authenticated` could fail.
  for (const changes of [{ roomId: " " }, { expiresAtMs: Date.now() }, { capabilities: [] }]) {
    await expect(open(changes)).rejects.toThrow(
      "Invalid or expired Auth V3 protected tunnel binding.",
    );
  }
  await expect(open({ machineId: "other" })).rejects.toThrow(
    "The selected WebRTC machine does not match the protected tunnel binding.",
  );
});
