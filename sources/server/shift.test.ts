/*
 * Checks that Shift requests are tied to the signed-in account: they are sent as JSON, refused
 * when nobody is signed in, and rejected if the account changes before the response arrives.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { afterEach, expect, test, vi } from "vitest";
import { captureShiftIdentity, shiftRequest } from "./shift";

afterEach(clearDefaultZanvoZodaHost);

test("a Shift request is sent as JSON for the signed-in account", async () => {
  const answer = vi.fn((_path: string, _init: RequestInit) => Response.json({ saved: true }));
  setTestHost({ answer });
  expect(await shiftRequest("/v1/shift", { method: "PUT", body: { name: "a" } })).toEqual({
    saved: true,
  });
  expect(answer.mock.calls[0]?.[1]).toMatchObject({ method: "PUT", body: '{"name":"a"}' });
});

test("a request is rejected when no account is signed in", async () => {
  setTestHost({ accountId: "" });
  // Capturing the identity throws synchronously, whereas the request reports the same error as a
  // rejection.
  expect(captureShiftIdentity).toThrow("Sign in to open Shift.");
  await expect(shiftRequest("/v1/shift")).rejects.toThrow("Sign in to open Shift.");
});

test("a response that arrives after the account changed or its data was cleared is dropped", async () => {
  const changes = [{ accountEpoch: 1 }, { accountId: "account-2" }, { serverUrl: "https://other" }];
  for (const change of changes) {
    setTestHost({
      answer: () => {
        // Replacing the host inside the answer places the change after sending but before the
        // response is delivered. Each change alters a single field, and each alone must cause the
        // rejection.
        setTestHost(change);
        return Response.json("old");
      },
    });
    await expect(shiftRequest("/v1/shift")).rejects.toThrow("The active Shift account changed.");
  }
});
