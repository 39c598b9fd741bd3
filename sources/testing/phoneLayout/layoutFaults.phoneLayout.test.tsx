/*
 * Renders small pages, most with one deliberate layout fault, and checks what faultsOnPhones
 * reports for them on three phone sizes. The pages without a fault are near misses of the others,
 * such as the same long row inside a scroll view.
 */
import { render } from "@testing-library/react";
import type { ReactElement } from "react";
import { Pressable, ScrollView, Text, View } from "react-native";
import { expect, test } from "vitest";
import { faultsOnPhones } from "./phoneWindow";

const word = "Save";
const text = <Text>{word}</Text>;
const row = { flexDirection: "row" } as const;
/**
 * Higher than the tallest phone (844), as the next one is wider than the widest (568), so what
 * follows them starts outside the window on every phone.
 */
const high = <View style={{ height: 1000 }} />;
const wide = <View style={{ width: 600 }} />;

// At the default font size "Save" is estimated at 4 × 7 = 28 wide and 14 × 1.2 = 16.8 high. A
// width of 20 therefore breaks it. A top margin of -10 leaves an overlap of 10, while -17 puts
// both texts on one line, where only their alignment keeps them apart.
test.each<[string, () => ReactElement, string | null]>([
  [
    "a text that has no width of its own",
    () => (
      <View style={row}>
        <View style={row}>
          <Text style={{ flex: 1 }}>{word}</Text>
        </View>
      </View>
    ),
    "has too little room",
  ],
  [
    "a text in a low box",
    () => (
      <View style={{ height: 10 }}>
        <Text style={{ flexShrink: 1 }}>{word}</Text>
      </View>
    ),
    "has too little room",
  ],
  ["a broken word", () => <View style={{ width: 20 }}>{text}</View>, "has too little room"],
  [
    "a long row",
    () => (
      <View style={row}>
        {wide}
        {text}
      </View>
    ),
    "is out of sight",
  ],
  [
    "a long row that scrolls",
    () => (
      <ScrollView horizontal>
        {wide}
        {text}
      </ScrollView>
    ),
    null,
  ],
  [
    "a long page",
    () => (
      <View>
        {high}
        {text}
      </View>
    ),
    "is out of sight",
  ],
  [
    "a long page that scrolls",
    () => (
      <ScrollView>
        {high}
        {text}
      </ScrollView>
    ),
    null,
  ],
  [
    "a page that scrolls beyond the window",
    () => (
      <View style={{ height: 900 }}>
        <ScrollView>
          {high}
          {text}
        </ScrollView>
      </View>
    ),
    "is out of sight",
  ],
  [
    "a text that is cut off",
    () => <View style={{ height: 4, overflow: "hidden" }}>{text}</View>,
    "is out of sight",
  ],
  ["a hidden text", () => <View style={{ marginLeft: 400, opacity: 0 }}>{text}</View>, null],
  [
    "a flat button",
    () => (
      <Pressable aria-label={word} style={{ height: 2 }}>
        <View />
      </Pressable>
    ),
    "is too small to press",
  ],
  [
    "a text on another",
    () => (
      <View>
        {text}
        <Text style={{ marginTop: -10 }}>{word}</Text>
      </View>
    ),
    `covers "${word}"`,
  ],
  [
    "two texts at the ends of a line",
    () => (
      <View>
        {text}
        <Text style={{ marginTop: -17, textAlign: "right" }}>{word}</Text>
      </View>
    ),
    null,
  ],
])("%s", async (_, page, fault) => {
  render(page());
  // One pattern per phone, in the order in which the phones are tried. The wildcard skips the
  // position given after the name.
  const found = [320, 390, 568].map((width) =>
    expect.stringMatching(new RegExp(`^${width} wide: "${word}" .*${fault}`)),
  );
  // Compares the whole list, so a second fault on the same page fails the test too.
  expect(await faultsOnPhones()).toEqual(fault ? found : []);
});
