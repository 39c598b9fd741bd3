/*
 * Checks the phone's capability discovery together with the URL rules it relies on and the wording
 * of its errors. The URL tables pin which addresses count as local, and the discovery tests feed
 * canned answers through `discover`.
 */
import { expect, test } from "vitest";
import { authError, discoverServerCapabilities } from "./capabilities";
import { completeServerUrl, normalizeServerUrl } from "./serverUrlPolicy";

const SERVER = "http://127.0.0.1:13040";

/**
 * Strings are sent as they are, so a case can answer with text that is not JSON. The space and
 * slash around the URL check that it is normalized first.
 */
function discover(body: unknown, status = 200) {
  const text = typeof body === "string" ? body : JSON.stringify(body);
  return discoverServerCapabilities(` ${SERVER}/`, async () => new Response(text, { status }));
}

// Only outer spaces and trailing slashes go. Case and short forms such as 127.1 stay as typed,
// although a URL parser would rewrite them.
test.each([
  ["HTTP://LOCALHOST:13040/", "HTTP://LOCALHOST:13040"],
  [" http://[::1]:9/base/// ", "http://[::1]:9/base"],
  ["http://127.1", "http://127.1"],
  ["https://any.example:8443", "https://any.example:8443"],
])("the server URL %j is read as %j", (typed, normalized) => {
  expect(normalizeServerUrl(typed)).toBe(normalized);
});

// A missing scheme becomes HTTPS, or HTTP for localhost. An address that has a scheme is kept, and
// blank input gives an empty string.
test.each([
  [" any.example:8443/ ", "https://any.example:8443/"],
  ["localhost:13040", "http://localhost:13040"],
  ["HTTP://LOCALHOST", "HTTP://LOCALHOST"],
  [" ", ""],
])("the typed address %j is completed to %j", (typed, completed) => {
  expect(completeServerUrl(typed)).toBe(completed);
});

test.each([
  "http://127.0.0.2",
  "http://0.0.0.0:13040",
  "http://192.168.1.4:13040",
  "http://localhost.example",
  "http://127.0.0.1@any.example",
  "ws://127.0.0.1",
  "file:///etc",
  "localhost:13040",
])("the server URL %j is rejected", (serverUrl) => {
  expect(() => normalizeServerUrl(serverUrl)).toThrow("Remote account servers must use HTTPS.");
});

test("a text that is no address is answered in words", () => {
  expect(() => completeServerUrl("my server")).toThrow("“my server” is not a server address.");
});

test("a capability document keeps its valid fields and drops the rest", async () => {
  const capabilities = await discover({
    serverIdentity: "server",
    protocolVersions: ["3", null, 4],
    directEndpoint: "  ",
    signalingEndpoint: " wss://signaling.example ",
    transports: ["webrtc", "pigeon", "direct", "direct"],
    accountBackends: "remote",
    canServeMobileUi: "yes",
    productVersion: "1".repeat(129),
    mobileUiRuntimeVersions: ["1.0.0", "-1", 2, "a".repeat(65)],
    mobileUiApiVersion: 1.5,
  });
  // The strict comparison also fails on keys that are present but undefined, so dropped fields
  // must be absent. The version of 129 characters is over the limit of 128, and the runtime
  // version of 65 is over 64. Repeated transports are kept.
  expect(capabilities).toStrictEqual({
    serverIdentity: "server",
    protocolVersions: [3, 4],
    directEndpoint: SERVER,
    signalingEndpoint: "wss://signaling.example",
    transports: ["webrtc", "direct", "direct"],
    accountBackends: [],
    executionBackends: [],
    mobileUiRuntimeVersions: ["1.0.0"],
  });
});

// A web page counts as no body: with status 200 the document is invalid, and with 502 the error
// shows the status alone.
test.each([
  ["Server returned an invalid Auth V3 capability document.", { serverIdentity: 3 }, 200],
  ["Server returned an invalid Auth V3 capability document.", "<html>", 200],
  ["This server does not support Auth V3.", { serverIdentity: "", protocolVersions: [2] }, 200],
  ["Server discovery failed (HTTP 502): Bad gateway", " Bad gateway\n", 502],
  ["Server discovery failed (HTTP 502).", "\n<center>nginx</center>", 502],
])("discovery rejects with %j", async (message, body, status) => {
  await expect(discover(body, status)).rejects.toThrow(new Error(message));
});

test("the error for a refused request includes the server's code and message", () => {
  expect(authError("Refused", 401, { error: " gone ", message: "Why" }).message).toBe(
    "Refused (HTTP 401, gone): Why",
  );
  // An array is not a record, so its entries are not searched for a code or message.
  expect(authError("Refused", 500, [{ error: "gone" }]).message).toBe("Refused (HTTP 500).");
});
