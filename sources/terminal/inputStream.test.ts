/*
 * Checks the terminal input stream against a fake socket, with no network. Each test starts a
 * connection, drives the socket by hand through opening, messages or closing, and then looks at
 * what was sent, thrown or passed to onError. The order matters: the promise settles only after
 * the socket opens or the time limit ends, so no test awaits it first.
 */
import { afterEach, expect, test, vi } from "vitest";
import { connectTerminalInputStream } from "./inputStream";
import { FakeSocket } from "./testing/fakeSocket";

function connect() {
  const onError = vi.fn();
  const socket = new FakeSocket();
  const createSocket = vi.fn(() => socket);
  const connecting = connectTerminalInputStream(
    "https://code.example/",
    "m/1",
    "T",
    onError,
    createSocket,
  );
  return { socket, onError, createSocket, connecting };
}

// Only the last test installs fake timers, but restoring them here also covers a test that fails
// halfway.
afterEach(() => vi.useRealTimers());

test("input goes over a socket that presents its ticket as a subprotocol", async () => {
  const { socket, createSocket, connecting, onError } = connect();
  socket.open();
  const stream = await connecting;
  socket.receive('{"ok":true}');
  stream.write("ls\n");
  stream.close();
  expect(createSocket).toHaveBeenCalledWith("wss://code.example/v1/machines/m%2F1/pty-input", [
    "zanvo-pty-input",
    "zanvo-pty-ticket.T",
  ]);
  expect(socket.send.mock.calls).toEqual([["ls\n"]]);
  expect(onError).not.toHaveBeenCalled();
});

test.each([
  ['{"error":"Ticket expired"}', "Ticket expired"],
  ["<html>", "Terminal input stream returned an invalid response."],
])("the message %s stops the stream, and is reported once", async (message, reason) => {
  const { socket, connecting, onError } = connect();
  socket.open();
  const stream = await connecting;
  socket.receive(message);
  expect(() => stream.write("x")).toThrow(reason);
  // The close event arrives after the stream has stopped. It must neither replace the first reason
  // nor call onError again.
  socket.close();
  expect(() => stream.write("x")).toThrow(reason);
  expect(onError.mock.calls).toEqual([[reason]]);
});

test("a socket that does not open within three seconds is closed", async () => {
  vi.useFakeTimers();
  const { socket, connecting, onError } = connect();
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it happens.
  const failure = expect(connecting).rejects.toThrow("Terminal input stream timed out.");
  await vi.advanceTimersByTimeAsync(3000);
  await failure;
  expect(socket.readyState).toBe(3);
  expect(onError).not.toHaveBeenCalled();
});
