/*
 * Renders `SvgPicture` as on the phone, with a mocked `SvgAst` that throws for one id, to show
 * that a failure stays inside the picture and does not outlast it.
 */
import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { SvgPicture } from "./svgPicture";

vi.mock("@zanvo/zoda/platform/target", () => ({ isNativeBuild: true }));

// The phone's shapes read their attributes while rendering: its polygon throws for `points="5"`.
vi.mock("react-native-svg", async (original) => ({
  ...(await original<object>()),
  SvgAst({ ast }: { ast: { props: { id?: string } } }) {
    if (ast.props.id === "broken") throw new TypeError("points.replace is not a function");
    return "shapes";
  },
}));

test("on the phone, artwork that throws while rendering leaves its square blank", () => {
  const picture = (id: string) => <SvgPicture svg={`<svg id="${id}"/>`} size={16} label="Mark" />;
  const { rerender } = render(picture("broken"));
  expect(screen.getByRole("img", { name: "Mark" }).textContent).toBe("");
  // The error boundary is keyed by the SVG text, so new text mounts a fresh boundary that has
  // caught nothing.
  rerender(picture("sound"));
  expect(screen.getByRole("img", { name: "Mark" }).textContent).toBe("shapes");
});
