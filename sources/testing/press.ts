import { act, fireEvent, screen } from "@testing-library/react";
import { aimAt } from "./aimAt";

/** Presses a control as a person does, who first has to aim at it. */
export async function press(name: string | RegExp, role = "button"): Promise<void> {
  const control = screen.getByRole(role, { name });
  await aimAt(control);
  await act(async () => void fireEvent.click(control));
}
