/*
 * Checks the avatars from their pure helpers up to the rendered components. Initials, ring colours
 * and blending are compared with exact values; the rendered tests then read strokes, font sizes
 * and text back from the DOM. Agent avatars are tested with a fake branding context as well as
 * with the default one.
 */
import { render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { expect, test } from "vitest";
import { setActiveZodaTheme } from "../../theme/zodaTheme";
import { PROJECT_FOLDER_COLORS } from "../../tokens/colorConstants";
import {
  AgentAvatar,
  accountInitials,
  avatarRingColors,
  ProviderBrandingContext,
  type ProviderMarkProps,
  ringBlend,
  UserAvatar,
} from "./avatars";

// Names split at spaces, dots, underscores and hyphens, and only the first two parts count. The
// script letter takes two UTF-16 units, so taking the first unit would cut it in half. Names with
// only separators give "Z".
test.each([
  ["river stone", "RS"],
  ["north-east wind", "NE"],
  ["first.last_name", "FL"],
  ["  stone ", "S"],
  ["élan 𝒜da", "É𝒜"],
  ["_-_", "Z"],
  ["", "Z"],
  [undefined, "Z"],
])("initials of %j", (name, initials) => {
  expect(accountInitials(name)).toBe(initials);
});

test("a seed always gives the same four colours", () => {
  // Literal colours pin the result: a change to the hash, the palette or its order would recolour
  // existing avatars and fails here.
  expect(avatarRingColors("abc")).toEqual(["#03B5CD", "#40BA8A", "#DE8A4A", "#DD7EAD"]);
  expect(avatarRingColors(" abc ")).toEqual(avatarRingColors("abc"));
  // A blank seed is trimmed to nothing and falls back to the default seed.
  expect(avatarRingColors(" ")).toEqual(avatarRingColors("zanvo"));
  for (const seed of ["a", "account-7", "ö"]) {
    const colors = avatarRingColors(seed);
    // Each pick is removed from the pool, so no colour can come twice.
    expect(new Set(colors).size).toBe(4);
    expect(PROJECT_FOLDER_COLORS).toEqual(expect.arrayContaining(colors));
  }
});

test("the ring's colours blend into each other, also across the top", () => {
  const colors = ["#000000", "#FF0000", "#00FF00", "#0000FF"];
  // Four colours have their pure points at 1/8, 3/8, 5/8 and 7/8. At 2/8 the position is 4 × 0.25
  // − 0.5 = 0.5, halfway from black to red.
  expect(ringBlend(colors, 1 / 8)).toBe("#000000");
  expect(ringBlend(colors, 2 / 8)).toBe("#800000");
  // The position is −0.5, so the last colour, blue, mixes half and half with the first. Fraction 1
  // must match it, or the ring would show a seam at the top.
  expect(ringBlend(colors, 0)).toBe("#000080");
  expect(ringBlend(colors, 1)).toBe("#000080");
});

test("an avatar's ring depends on the seed, or on the name if there is no seed", () => {
  // Returns the stroke colours of the arcs in order; the disc is a circle element and is not
  // matched.
  const ring = (props: object) => {
    const { container, unmount } = render(<UserAvatar {...props} />);
    const strokes = [...container.querySelectorAll("path")].map((arc) =>
      arc.getAttribute("stroke"),
    );
    unmount();
    return strokes;
  };
  expect(ring({ name: "abc" })).toHaveLength(48);
  expect(ring({ name: "abc" })).toEqual(ring({ seed: "abc", name: "x" }));
  // A blank seed still takes precedence over the name, so it gives the default ring and not the
  // one for "abc".
  expect(ring({ name: "abc", seed: " " })).toEqual(ring({}));
});

test("initials shrink with their disc, down to a readable minimum", () => {
  const { rerender } = render(<UserAvatar name="a b" size={64} />);
  const sizes = () => {
    const { fontSize, lineHeight } = screen.getByText(/^[AZ]B?$/).style;
    return [fontSize, lineHeight];
  };
  // Two initials: 64 × 0.36 rounds to 23, and 23 × 1.3 to a line height of 30.
  expect(sizes()).toEqual(["23px", "30px"]);
  rerender(<UserAvatar size={64} />);
  // Without a name the single "Z" uses the larger factor: 64 × 0.44 rounds to 28.
  expect(sizes()).toEqual(["28px", "36px"]);
  rerender(<UserAvatar name="a b" size={16} />);
  // 16 × 0.36 would round to 6, so the minimum of 8 applies.
  expect(sizes()).toEqual(["8px", "10px"]);
});

/**
 * Prints the props it receives, so a test can read them as text; a missing family leaves a
 * trailing space.
 */
function FakeMark({ color, size, family }: ProviderMarkProps) {
  return <Text>{[color, size, family?.id].join(" ")}</Text>;
}

test("an agent's mark uses the given colour, else the provider's, else one that contrasts with its disc", () => {
  const family = { id: "zanvo", label: "Zanvo" };
  const branding = {
    useBrandAsset: (id?: string) => (id ? { family, accentColor: "#123456" } : null),
    Mark: FakeMark,
    LineMark: () => null,
  };
  const mark = (props: object) => {
    const { container, unmount } = render(
      <ProviderBrandingContext value={branding}>
        <AgentAvatar {...props} />
      </ProviderBrandingContext>,
    );
    const text = container.textContent;
    unmount();
    return text;
  };
  expect(mark({ providerId: "z", accentColor: "#FFFFFF", size: 40 })).toBe("#FFFFFF 23 zanvo");
  // An empty colour counts as not given. The default size of 24 gives a mark of 14.
  expect(mark({ providerId: "z", accentColor: "" })).toBe("#123456 14 zanvo");
  expect(mark({})).toBe("#EDEDEF 14 ");
  setActiveZodaTheme("light");
  // The disc stays dark in the light theme, so the fallback colour must not change with it.
  expect(mark({})).toBe("#EDEDEF 14 ");
  // Puts the dark theme back for the test that follows.
  setActiveZodaTheme("dark");
});

test("an agent is named only with a label, and has a plain mark without a catalog", () => {
  const { container, rerender } = render(<AgentAvatar label="" />);
  expect(screen.queryByRole("img")).toBeNull();
  expect(container.querySelector("svg")).toBeTruthy();
  rerender(<AgentAvatar label="Zanvo" />);
  expect(screen.getByRole("img", { name: "Zanvo avatar" })).toBeTruthy();
});
