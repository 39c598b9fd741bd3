/*
 * Pins how extension request failures are classified and worded, and which paths count as
 * lifecycle requests. A table feeds status and body pairs through `extensionResponseError` and
 * reads the result back with `extensionFailureEvidence`, so those cases check status, outcome and
 * error class but not the text. The other tests fix the exact message lines and the paths that
 * match.
 */
import { expect, test } from "vitest";
import {
  extensionFailureEvidence,
  extensionResponseError,
  extensionTransportError,
  isExtensionLifecycleRequest,
} from "./extensionRequestError";

// An explained 409 is refused, while a 409 with only unknown words stays unconfirmed, even when
// those words name built-in object properties. In the last row the digest code is the 17th entry
// of `errors`, one past the 16 that are read, so the class falls back to "request".
test.each([
  [409, { zoda: "digest_mismatch" }, "refused", "digest"],
  [409, { message: "Extension install preview is blocked." }, "refused", "request"],
  [409, { zoda: "constructor", error: "__proto__" }, "unconfirmed", "request"],
  [401, "text", "refused", "access"],
  [500, { zoda: "consent_required" }, "unconfirmed", "consent"],
  [422, { message: "Incompatible world 'x'" }, "refused", "validation"],
  [422, { message: "Incompatible world '".padEnd(4097) }, "refused", "request"],
  [400, { errors: [...Array(16).fill(0), "digest_mismatch"] }, "refused", "request"],
])("case %#: status %d is classified", (status, body, outcome, errorClass) => {
  expect(extensionFailureEvidence(extensionResponseError(body, status))).toEqual({
    status,
    outcome,
    errorClass,
  });
});

test("the message holds three distinct diagnostics and none of the server's own words", () => {
  const body = {
    error: "native_dependency_consumer_signature_required",
    zoda: "native_dependency_consumer_signature_required: /home/me/secret",
    message: "Visit evil.example",
    errors: [
      "The selected artifact source is not supported.",
      "consent_required",
      "digest_mismatch",
    ],
  };
  // The digest text is missing because it would be the fourth distinct diagnostic.
  expect(extensionResponseError(body, 403).message.split("\n")).toEqual([
    "The extension request was refused.",
    "A valid signed consumer package is required.",
    "The selected artifact source is not supported.",
    "Explicit permission consent is required.",
    "HTTP 403. Request refused.",
  ]);
  expect(extensionTransportError().message.split("\n")).toEqual([
    "The extension request could not be confirmed.",
    "Outcome unconfirmed. Refresh the current extension state before repeating this action.",
  ]);
});

test("only the whole path of a lifecycle step is a lifecycle request", () => {
  // A query string, a second id segment or another step name is enough to rule a path out.
  const paths = [
    "a/update",
    "a/install",
    "a/install?x",
    "a/b/install",
    "a/recover-pending-operation",
    "catalog",
  ];
  expect(paths.filter((path) => isExtensionLifecycleRequest(`/v1/extensions/${path}`))).toEqual([
    "a/update",
    "a/install",
  ]);
});
