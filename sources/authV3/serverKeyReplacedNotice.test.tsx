/*
 * Checks that the notice follows the server currently shown, by holding back each capability
 * response and changing the server URL in between.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ServerKeyReplacedNotice } from "./serverKeyReplacedNotice";

afterEach(() => {
  vi.unstubAllGlobals();
});

test("the notice reports a replaced key of the current server only", async () => {
  const respond: ((response: Response) => void)[] = [];
  // Requests stay pending until the test resolves them, so it can answer for the old server after
  // the switch.
  vi.stubGlobal("fetch", () => new Promise((resolve) => respond.push(resolve)));
  const report = (identityKept: boolean) =>
    Response.json({
      serverIdentity: "srv",
      protocolVersions: [3],
      serverKeyReplaced: { identityKept },
    });
  const { rerender } = render(<ServerKeyReplacedNotice serverUrl="https://old.test" />);
  await waitFor(() => expect(respond).toHaveLength(1));
  rerender(<ServerKeyReplacedNotice serverUrl="https://new.test" />);
  await waitFor(() => expect(respond).toHaveLength(2));

  // This late answer would show the advice for a kept identity, so the text expected below proves
  // that it was ignored.
  respond[0]?.(report(true));
  respond[1]?.(report(false));
  expect((await screen.findByTestId("server-key-replaced")).textContent).toContain(
    "cannot be reopened",
  );
  rerender(<ServerKeyReplacedNotice serverUrl="https://third.test" />);
  expect(screen.queryByTestId("server-key-replaced")).toBeNull();
});
