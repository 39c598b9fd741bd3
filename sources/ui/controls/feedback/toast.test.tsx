/*
 * Renders toasts in both layouts and checks how they are announced, which glyphs they show and
 * which buttons appear. Elements are mostly found by role and accessible name, so those names are
 * part of what is tested. Handlers are mocks or empty functions, and no timers are involved.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Toast } from "./toast";

test.each([
  ["neutral", "polite", 0, 1],
  ["info", "polite", 0, 1],
  ["success", "polite", 1, 1],
  ["warn", "polite", 1, 1],
  ["danger", "assertive", 1, 1],
] as const)(
  "a %s toast has the right live region and glyph",
  (tone, live, pillGlyphs, cardGlyphs) => {
    render(
      <>
        <Toast title="Saved" tone={tone} testID="pill" />
        <Toast title="Saved" tone={tone} layout="card" testID="card" />
      </>,
    );
    // Neither toast has a dismiss button here, so the tone's glyph is the one icon that can be
    // counted.
    const glyphs = (id: string) => screen.getByTestId(id).querySelectorAll("svg").length;
    const role = live === "assertive" ? "alert" : "status";
    // Both layouts must be found under the same role, which is why the expected list holds the
    // same politeness twice.
    expect(screen.getAllByRole(role).map((toast) => toast.getAttribute("aria-live"))).toEqual([
      live,
      live,
    ]);
    expect([glyphs("pill"), glyphs("card")]).toEqual([pillGlyphs, cardGlyphs]);
  },
);

test("a pill joins title and detail, and has an action only with both label and handler", () => {
  const { rerender } = render(<Toast title="Saved" detail="2 files" actionLabel="Undo" />);
  expect(screen.getByText("Saved · 2 files")).toBeTruthy();
  expect(screen.queryByRole("button")).toBeNull();
  // The reverse half of the pair: a handler without a label must not produce an empty button.
  rerender(<Toast title="Saved" onAction={() => {}} />);
  expect(screen.queryByRole("button")).toBeNull();
});

test("each part of a card calls only its own handler", () => {
  const calls = vi.fn();
  render(
    <Toast
      layout="card"
      title="Session done"
      actionLabel="Open"
      onAction={() => calls("action")}
      onDismiss={() => calls("dismiss")}
      onPress={() => calls("body")}
      pressRole="link"
      testID="toast"
    />,
  );
  fireEvent.click(screen.getByRole("button", { name: "Open" }));
  fireEvent.click(screen.getByRole("button", { name: "Dismiss Session done" }));
  fireEvent.click(screen.getByRole("link", { name: "Session done" }));
  // Exactly three calls in click order show that pressing a button does not also trigger the
  // body's handler.
  expect(calls.mock.calls).toEqual([["action"], ["dismiss"], ["body"]]);
  // The body holds the text alone; the buttons lie outside it.
  expect(screen.getByTestId("toast-body").textContent).toBe("Session done");
});

test("a pill's dismiss button is always named after its title", () => {
  // The pill's props exclude `dismissLabel`, but the toast's own props allow it, so the value
  // passed here has to be discarded.
  render(<Toast title="Saved" dismissLabel="Close" onDismiss={vi.fn()} />);
  expect(screen.getByRole("button").getAttribute("aria-label")).toBe("Dismiss Saved");
});
