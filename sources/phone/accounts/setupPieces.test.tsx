/*
 * Renders the shared setup controls, drives them with DOM events and checks what reaches their
 * callbacks.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Choice, Field, SecondaryButton } from "./setupPieces";

test("a secondary button and a choice report presses, unless disabled", () => {
  const pressed: string[] = [];
  render(
    <>
      <SecondaryButton label="Later" onPress={() => pressed.push("Later")} />
      <SecondaryButton label="Never" disabled onPress={() => pressed.push("Never")} />
      <Choice label="PIN" active={false} onPress={() => pressed.push("PIN")} />
    </>,
  );
  // The disabled button is clicked as well, so the absence of "Never" from the list proves that
  // its press was dropped.
  for (const label of ["Later", "Never", "PIN"]) fireEvent.click(screen.getByText(label));
  expect(pressed).toEqual(["Later", "PIN"]);
});

test("a secure field shows its label, hides its text and reports it as typed", () => {
  const onChangeText = vi.fn();
  render(<Field label="Recovery key" value="" secure onChangeText={onChangeText} />);
  expect(screen.getByText("Recovery key")).toBeDefined();
  const input = screen.getByLabelText<HTMLInputElement>("Recovery key");
  expect(input.type).toBe("password");
  // The leading space would reveal any trimming. The spy never updates `value`, so the check
  // concerns the reported text, not the displayed one.
  fireEvent.change(input, { target: { value: " ab" } });
  expect(onChangeText).toHaveBeenCalledWith(" ab");
});
