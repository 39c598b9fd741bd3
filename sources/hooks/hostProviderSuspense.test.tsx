/*
 * Checks that a provider whose render is thrown away under a suspended boundary also gives up the
 * default host it registered while rendering.
 */
import { act, render } from "@testing-library/react";
import {
  clearDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
} from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { lazy, Suspense } from "react";
import { expect, test } from "vitest";
import { ZanvoZodaHostProvider } from "./hostProvider";

test("a render that never commits leaves no default host behind", async () => {
  const host = setTestHost();
  clearDefaultZanvoZodaHost();
  const NeverLoads = lazy(() => new Promise<never>(() => undefined));
  // Awaiting the async act lets the provider's queued microtask run before the check.
  await act(async () => {
    render(
      <Suspense>
        <ZanvoZodaHostProvider host={host}>
          <NeverLoads />
        </ZanvoZodaHostProvider>
      </Suspense>,
    );
  });
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
});
