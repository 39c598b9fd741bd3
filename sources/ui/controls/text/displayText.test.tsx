/*
 * Renders the text styles and small charts into a DOM and checks the text, roles and styles that
 * come out. Elements are found by text, role or `testID`. Where a component must keep its root
 * element across changed props, the test renders once and then calls `rerender`, reading the same
 * element again. The expected pixel sizes and colours are literal, so a change of the tokens or
 * the theme breaks them.
 */
import { render, screen } from "@testing-library/react";
import { View } from "react-native";
import { expect, test, vi } from "vitest";
import {
  DisplaySection,
  DisplayText,
  MetricValue,
  MiniBarChart,
  RankedMetricRow,
  StackedBar,
} from "./displayText";

const text = "Words";

// A row holds the props, then the expected font size, weight, colour and `role` attribute. The
// empty props exercise the default `body` role. A text without a heading level gets no `role`,
// hence the `null`.
test.each([
  [{}, "14px", "", "rgb(237, 237, 239)", null],
  [{ role: "page-title" }, "28px", "600", "rgb(237, 237, 239)", "heading"],
  [{ role: "meta", tone: "warning" }, "12px", "", "rgb(217, 156, 76)", null],
  [{ role: "meta", strong: true }, "12px", "600", "rgb(100, 100, 103)", null],
] as const)("display text with %j", (props, fontSize, fontWeight, color, role) => {
  render(<DisplayText {...props}>{text}</DisplayText>);
  const element = screen.getByText(text);
  const style = element.style;
  expect([style.fontSize, style.fontWeight, style.color]).toEqual([fontSize, fontWeight, color]);
  expect(element.getAttribute("role")).toBe(role);
});

test("a compact section has a header only with a label or title", () => {
  const { rerender } = render(<DisplaySection compact testID="section" />);
  // This reference stays valid after both rerenders, because the compact and the full section have
  // the same kind of root element.
  const section = screen.getByTestId("section");
  expect(section.childElementCount).toBe(0);
  rerender(<DisplaySection compact label="Label" title="Title" testID="section" />);
  expect(section.textContent).toBe("LabelTitle");
  rerender(<DisplaySection label="Label" title="Title" testID="section" />);
  expect(section.textContent).toBe("Title");
});

test("an empty metric keeps the height of a filled one, and 0 is a value", () => {
  const { rerender } = render(<MetricValue value={null} detail="runs" testID="metric" />);
  const metric = screen.getByTestId("metric");
  expect([metric.textContent, getComputedStyle(metric).minHeight]).toEqual(["", "40.5px"]);
  rerender(<MetricValue value={0} testID="metric" />);
  expect([metric.textContent, getComputedStyle(metric).minHeight]).toEqual(["0", "0px"]);
});

const point = (fraction: number, label: string) => ({ id: label, fraction, label });

test("a column's height follows its fraction, and any non-zero one is visible", () => {
  // With a plot height of 72, 0.01 gives 0.72 and is raised to 2, 0.5 gives 36, and 1.7 is clamped
  // to 1 and gives 72.
  const shares = [0, 0.01, 0.5, 1.7, Number.NaN, -1];
  render(<MiniBarChart points={shares.map((share, day) => point(share, `Day ${day}`))} />);
  const heights = shares.map(
    (_, day) => screen.getByRole("img", { name: `Day ${day}` }).style.height,
  );
  expect(heights).toEqual(["0px", "2px", "36px", "72px", "0px", "0px"]);
});

test("a placeholder renders its message and no points", () => {
  render(
    <MiniBarChart
      placeholder
      placeholderMessage={{ title: "No runs yet" }}
      points={[point(1, "Day")]}
      testID="chart"
    />,
  );
  expect(screen.getByTestId("chart-ghost").getAttribute("aria-hidden")).toBe("true");
  expect(screen.getByTestId("chart").textContent).toBe("No runs yet");
  expect(screen.queryByRole("img")).toBeNull();
});

test("a stacked bar omits segments without a positive fraction", () => {
  // The fractions add up to more than 1 on purpose: 0.8 must keep its 80% instead of shrinking to
  // the room left.
  const segments = [0.5, -0.2, Number.NaN, 0.8].map((fraction) => ({
    id: String(fraction),
    fraction,
    tone: "success" as const,
  }));
  render(<StackedBar segments={segments} testID="bar" />);
  const widths = [...screen.getByTestId("bar").children].map(
    (part) => (part as HTMLElement).style.width,
  );
  expect(widths).toEqual(["50%", "80%"]);
});

test("the mark of a ranked row is given its size", () => {
  const leading = vi.fn(() => <View />);
  render(<RankedMetricRow label="Runs" value={0} fraction={1} leading={leading} />);
  expect(leading).toHaveBeenCalledWith(22);
  expect(screen.getByText("0")).toBeTruthy();
});
