/*
 * Renders an input and a diff under a theme that fills in only the required fields, to show that
 * the shared views manage without the optional ones.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { AgentDiffContainer } from "../shared/diffContainer";
import { MultiTextInput } from "../shared/multiTextInput";
import { type AgentUiTheme, AgentUiThemeProvider } from "./agentUiTheme";

test("another program's theme needs no colours for inputs and diffs, and no face for code", () => {
  // The text colour is written as "rgb(1, 2, 3)" because the DOM reports colours in that form, so
  // it can be compared directly below.
  const theme: AgentUiTheme = {
    colors: {
      text: "rgb(1, 2, 3)",
      textSecondary: "gray",
      accent: "blue",
      danger: "red",
      warning: "orange",
      border: "gray",
      surface: "white",
      surfaceHigh: "white",
      surfaceHighest: "white",
      surfacePressed: "silver",
      surfaceSelected: "silver",
      modal: { border: "gray" },
    },
    typography: { body: {}, label: {} },
    radii: { lg: 8 },
    shadows: { floating: {} },
  };
  render(
    <AgentUiThemeProvider theme={theme}>
      <MultiTextInput value="a message" onChangeText={() => undefined} />
      <AgentDiffContainer oldText="before" newText="after" />
    </AgentUiThemeProvider>,
  );
  expect(screen.getByRole("textbox").style.color).toBe(theme.colors.text);
  // With no `zoda` face in the theme, the font and the direction must come from the built-in code
  // style.
  expect(screen.getByText("after").style).toMatchObject({
    fontFamily: expect.stringContaining("monospace"),
    direction: "ltr",
  });
});
