/*
 * Lets browser windows create accounts through their session worker, then checks what the platform
 * accepts from them and what the worker refuses to sign. Each window test calls `testDevice` for
 * its services, accounts, windows and workers. Requests built by hand go to `answer` with a list
 * of services, so a test decides who handles them and in which order. The device vault cases need
 * no window, since the address and the Origin header settle the outcome.
 */
import type { NativeAccountHttpRequest } from "@zanvo/zoda/desktop/desktopShell";
import { installTestShell, removeTestShell } from "@zanvo/zoda/desktop/testing/testShell";
import { SERVER_URL, testDevice } from "@zanvo/zoda/gate/testing/testDevice";
import { expect, onTestFinished, test } from "vitest";
import { answer } from "../serve";
import { createDeviceVault } from "./deviceVault";

test("a worker's proof is good for one sending of exactly that request", async () => {
  const { services, accounts, openWindow } = await testDevice();
  const window = await openWindow();
  await window.createAccount("Ada");
  let signed = new Headers();
  // Put in front, this service keeps the signed headers and answers by itself. The nonce is thus
  // still unused when the test sends those headers again.
  services.unshift({
    fetch({ headers }) {
      signed = headers;
      return new Response();
    },
  });
  await window.state.runtime?.authorizedFetch("/v1/kv?a=1", { method: "POST", body: "one" });

  // Stands behind `accounts` in the list and reports as JSON whom the request was attributed to.
  const whoSent = { fetch: (request: Request) => Response.json(accounts.authenticate(request)) };
  async function send(method: string, target: string, body: string): Promise<unknown> {
    // Every sending needs a new `Request`, because `verify` skips an object that it has already
    // accepted.
    const request = new Request(`http://127.0.0.1${target}`, { method, body, headers: signed });
    return (await answer([accounts, whoSent], request)).json();
  }
  const invalid = { error: "invalid_browser_proof" };
  // Method, query and body are changed one at a time. These sendings must precede the valid one: a
  // nonce is recorded only once the signature holds, and after that the answer would be
  // `replayed_browser_proof` instead.
  expect(await send("PUT", "/v1/kv?a=1", "one")).toMatchObject(invalid);
  expect(await send("POST", "/v1/kv?a=2", "one")).toMatchObject(invalid);
  expect(await send("POST", "/v1/kv?a=1", "two")).toMatchObject(invalid);
  expect(await send("POST", "/v1/kv?a=1", "one")).toMatchObject({
    accountId: window.state.runtime?.accountId,
  });
  expect(await send("POST", "/v1/kv?a=1", "one")).toMatchObject({
    error: "replayed_browser_proof",
  });
});

test("the worker signs nothing for another account than the expected one", async () => {
  const device = await testDevice();
  const window = await device.openWindow();
  await window.createAccount("Ada");
  const { port1, port2 } = new MessageChannel();
  // Connects a second port to the running worker, so the test can choose the payload without the
  // window's own code.
  device.workers.get(0)?.onconnect?.({ ports: [port2] });
  // Only `accountId` differs from the open account, so the refusal can't come from the profile or
  // the server.
  const expectedAuthority = { ...window.profile("Ada"), accountId: "bob" };
  const payload = { method: "GET", target: "/", body: "", expectedAuthority };
  const reply = await new Promise((resolve) => {
    port1.onmessage = ({ data }) => resolve(data);
    port1.postMessage({ id: 1, command: "authorize-request", payload });
  });
  // An open message port can keep the Node process alive.
  port1.close();
  expect(reply).toMatchObject({ id: 1, ok: false });
});

test("in the desktop shell the worker reaches the server through its window", async () => {
  const device = await testDevice();
  installTestShell({
    get_account_http_transport: { origin: SERVER_URL },
    async account_http_fetch({ request }: { request: NativeAccountHttpRequest }) {
      // Bodies cross the shell as base64. A request without one must get null, since `Request`
      // throws when a GET has a body.
      const { url, method, headers, bodyBase64 } = request;
      const body = bodyBase64 ? Buffer.from(bodyBase64, "base64") : null;
      const init = { method, headers: Object.fromEntries(headers), body };
      const response = await answer(device.services, new Request(url, init));
      const responseBody = Buffer.from(await response.arrayBuffer()).toString("base64");
      return { status: response.status, headers: [...response.headers], bodyBase64: responseBody };
    },
  });
  onTestFinished(removeTestShell);
  const window = await device.openWindow();
  await window.createAccount("Ada");
  // The worker now holds a proof key that the platform no longer knows. The 200 below therefore
  // needs a new sign-in, which has to pass through the shell as well.
  device.accounts.endBrowserSessions();
  expect((await window.state.runtime?.authorizedFetch("/v3/auth/principal"))?.status).toBe(200);
  expect(device.requests).toEqual([]);
});

// Both host names must be loopback, while ports are not compared: ports 1 and 2 still give 200.
// The text "null" does not parse as a URL. In the last case page and server agree, but under a
// name that is not loopback.
test.each([
  ["http://127.0.0.1:1", "http://localhost:2", 200],
  ["http://127.0.0.1:1", "https://evil.example", 403],
  ["http://127.0.0.1:1", "null", 403],
  ["http://rebound.example:1", "http://rebound.example:1", 403],
])("the device vault at %s gives a page of %s the status %i", async (server, Origin, status) => {
  const request = new Request(`${server}/v3/device/browser-vault`, { headers: { Origin } });
  expect((await answer([createDeviceVault({ offered: true })], request)).status).toBe(status);
});
