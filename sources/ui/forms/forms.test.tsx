/*
 * Renders the form parts, rows and status indicator into a DOM and checks what a user or a screen
 * reader gets: names, roles, presses, colours and sizes. Elements are found by role and name where
 * possible, and otherwise by testIDs that the components derive from the one passed in. No test
 * sets a theme itself, so the expected colours hold only while the components resolve to the dark
 * palette.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test, vi } from "vitest";
import { ControlBadge } from "../controls/feedback/badges";
import { DARK_THEME as palette } from "../theme/zodaTheme";
import { ChoiceCard, choiceBorder, KeyValueRow, OptionRow, RichPickerRow } from "./formRows";
import { FormControl, FormHeader, FormSurface } from "./formSurface";
import { StatusIndicator } from "./statusIndicator";

// One mock serves all three renders, so its count adds up: it stays at 1 after the click on the
// disabled button. Without `onClose` there is no button at all.
test("a form's close button is named after the form and can be disabled", () => {
  const close = vi.fn();
  const { rerender } = render(<FormHeader title="New key" testID="form" onClose={close} />);
  fireEvent.click(screen.getByRole("button", { name: "Close New key" }));
  expect(close).toHaveBeenCalledTimes(1);
  rerender(<FormHeader title="New key" testID="form" onClose={close} disabled />);
  fireEvent.click(screen.getByTestId("form-close"));
  expect(close).toHaveBeenCalledTimes(1);
  rerender(<FormHeader title="New key" />);
  expect(screen.queryByRole("button")).toBeNull();
});

// The colours follow the order of precedence: a value gets the full text colour, an empty value
// gives way to the muted placeholder, and `disabled` dims the text even when there is a value.
test.each([
  [{ value: "Large" }, "Large", "237, 237, 239"],
  [{ value: "", placeholder: "Choose" }, "Choose", "140, 140, 143"],
  [{ value: "Large", disabled: true }, "Large", "100, 100, 103"],
])("a picker with %j shows %s", (props, text, color) => {
  const press = vi.fn();
  render(<FormControl label="Model" onPress={press} testID="model" {...props} />);
  expect(screen.getByText(text).style.color).toBe(`rgb(${color})`);
  fireEvent.click(screen.getByTestId("model-press"));
  // This looks for the key and not its value, so a row should include `disabled` only when it is
  // true.
  expect(press).toHaveBeenCalledTimes("disabled" in props ? 0 : 1);
});

// The renders add up in one document, so each picker needs a distinct name to be found. The value
// and hint are joined into one description; the second picker has no label, so "Small" becomes its
// name and is not repeated as a description.
test("a picker is named by its label and read with its value and hint", () => {
  render(<FormControl label="Model" value="Large" hint="For new sessions." onPress={() => {}} />);
  const picker = screen.getByRole("button", { name: "Model" });
  expect(picker.getAttribute("aria-description")).toBe("Large. For new sessions.");
  render(<FormControl value="Small" onPress={() => {}} />);
  expect(screen.getByRole("button", { name: "Small" }).hasAttribute("aria-description")).toBe(
    false,
  );
  render(<FormControl value="" placeholder="Choose" onPress={() => {}} />);
  expect(screen.getByLabelText("Choose")).toBeTruthy();
});

test("fields are shorter inside a form", () => {
  const field = <FormControl label="Model" onPress={() => {}} testID="model" />;
  // A function, because the rerender puts a new root around the field and the height must be read
  // from the element that is then present.
  const height = () => getComputedStyle(screen.getByTestId("model-press")).minHeight;
  const { rerender } = render(field);
  expect(height()).toBe("44px");
  rerender(<FormSurface>{field}</FormSurface>);
  expect(height()).toBe("38px");
});

// The width is 1 in each case, even when the border is transparent, so selecting a choice does not
// move its content.
test.each([
  [true, false, palette.accent],
  [true, true, palette.textTertiary],
  [false, true, "transparent"],
])("the border of a choice, selected %s, disabled %s", (selected, disabled, borderColor) => {
  expect(choiceBorder(palette, selected, disabled)).toEqual({ borderWidth: 1, borderColor });
});

// Only "Here" counts as a press, since "There" is disabled. "Shown" has no handler and so gets no
// radio role, but it still shows its check, which makes two marks in all.
test("a choice is a radio that shows its check and makes room for it", () => {
  const press = vi.fn();
  render(
    <>
      <OptionRow title="Here" selected onPress={press} />
      <ChoiceCard title="There" onPress={press} disabled />
      <OptionRow title="Shown" selected testID="shown" />
    </>,
  );
  const here = screen.getByRole("radio", { name: "Here", checked: true });
  fireEvent.click(here);
  fireEvent.click(screen.getByRole("radio", { name: "There", checked: false }));
  expect(press).toHaveBeenCalledTimes(1);
  // Reads the padding on the text's parent, where a selected row reserves 28px for the check.
  const room = (title: string) =>
    getComputedStyle(screen.getByText(title).parentElement as Element).paddingRight;
  expect([room("Here"), room("There")]).toEqual(["28px", "0px"]);
  expect(screen.getByTestId("shown").getAttribute("role")).toBeNull();
  expect(screen.getAllByTestId("option-selected-mark")).toHaveLength(2);
});

// 0 is falsy, so a plain truthiness check on the value would drop it.
test("a row renders 0, and also right-aligns a self-aligning element", () => {
  render(
    <>
      <KeyValueRow label="Sessions" value={0} />
      <KeyValueRow label="State" value={<ControlBadge label="ok" />} atEnd last testID="row" />
    </>,
  );
  expect(screen.getByText("0")).toBeTruthy();
  const box = screen.getByTestId("row").lastElementChild as Element;
  expect(getComputedStyle(box).alignItems).toBe("flex-end");
  // In CSS an element's own `align-self` beats the `align-items` of its parent, so the box's
  // alignment alone would not move a badge that aligns itself to the start.
  expect(getComputedStyle(box.firstElementChild as Element).alignSelf).not.toBe("flex-start");
  expect(getComputedStyle(screen.getByTestId("row")).borderBottomWidth).toBe("0px");
});

// `title` still names the button while `titleContent` is what it shows. The expected text has no
// space before "Shown" because `textContent` joins separate elements directly. Selection is
// exposed as a pressed state here, without a check mark.
test("a picker row renders custom content instead of its text", () => {
  render(
    <RichPickerRow
      title="Zanvo"
      titleContent="Zanvo Cloud"
      titleNote="beta"
      description="Hidden"
      descriptionContent={<Text>Shown</Text>}
      onPress={() => {}}
      selected
    />,
  );
  const row = screen.getByRole("button", { name: "Zanvo" });
  expect(row.textContent).toBe("Zanvo Cloud betaShown");
  expect(row.getAttribute("aria-pressed")).toBe("true");
  expect(screen.queryByTestId("option-selected-mark")).toBeNull();
});

// The cases cover a bare dot, a label in its tone's colour, a neutral label, a check line and a
// warning glyph. `as const` keeps the tones as literals, which the props' type requires.
test.each([
  [{}, "dot", undefined],
  [{ label: "Up", tone: "info" }, "dot", palette.running],
  [{ label: "Up", tone: "danger", textTone: "neutral" }, "dot", palette.text],
  [{ label: "Up", tone: "success", variant: "check" }, "glyph", palette.text],
  [{ label: "Up", tone: "warn", warningIcon: true }, "glyph", palette.warn],
] as const)("a status of %j", (props, marker, color) => {
  render(<StatusIndicator {...props} testID="status" />);
  expect(screen.queryByTestId("status-dot") ? "dot" : "glyph").toBe(marker);
  const label = screen.queryByText("Up");
  // The DOM rewrites colours into its own notation, so the expected colour goes through an
  // element's style as well before the two are compared. Without a label both sides are empty
  // strings.
  const probe = document.createElement("p");
  probe.style.color = color ?? "";
  expect(label?.style.color ?? "").toBe(probe.style.color);
});
