import type { DecryptedSessionMessage } from "@zanvo/sync";
import { describe, expect, it, vi } from "vitest";
import {
  agentText,
  event,
  notice,
  toolEnd,
  toolStart,
  transcript,
  turnEnd,
  turnStart,
  userText,
} from "../testing/transcriptRows";
import { safeSessionPreviewText } from "./previewText";
import {
  deriveLastMessagePreview,
  type PreviewSearch,
  resolveSessionPreview,
} from "./sessionPreview";
import { formatCompactAge, sessionPreviewText } from "./sessionRowText";

const [SECRET, MASK] = ["TOKEN=abcdefgh12345678", "[Sensitive value hidden]"];

it.each([
  ["Fix **the** [docs](docs/a) ![logo](a.png) [x][1]", "Fix the docs logo x"],
  ["[a [b](c) [d] e", "a [b [d] e"],
  [
    "# Title\n\n  > quote\n\n---\n 1. one\n- [x] two `code` \\* ~~a~~\n- [ ] b\n|a|\n|:-|",
    "Title quote one two code * a [ ] b |a|",
  ],
  [
    "**`src/__tests__/a.ts`**, [`app/[id]`](x) and ``src/**/*.ts``",
    "src/__tests__/a.ts, app/[id] and src/**/*.ts",
  ],
  ["1. ```sh\n   # all\n   ls `pwd`\n   ```\n2. **then**\n~~~", "# all ls `pwd` then ~"],
  ["````md\n```ts\n- a\n```\n````\n**b**\n```\n- c", "```ts - a ``` b - c"],
  ["__tests__ src/**/a **/*.ts 2**10 f(**b) **c**", "__tests__ src/**/a **/*.ts 2**10 f(**b) c"],
  [" \n", null],
  ["a ".repeat(120).concat("b"), `${"a ".repeat(119)}a…`],
  [`${"a".repeat(238)}😀b`, `${"a".repeat(238)}…`],
  // Removing the doubled underscore first would hide the token from the detectors.
  ["glpat-abcdefghi__jklmnopqr", MASK],
])("previews %j", (text, preview) => {
  expect(safeSessionPreviewText(text)).toBe(preview);
});

describe("deriveLastMessagePreview", () => {
  const limit = {
    kind: "tokens",
    used: 1500,
    limit: 2_000_000,
    source: "parent_session",
    scope: "child",
  };

  it.each<[string | null, unknown[]]>([
    [
      "answer",
      [
        agentText("answer"),
        event({ t: "text", text: "hm", thinking: true }),
        toolStart("c", "x"),
        null,
      ],
    ],
    ["Disk full", [notice("turn.failed", "error", "Disk full"), turnEnd("failed")]],
    ["The agent stopped with an error.", [agentText("answer"), turnEnd("failed")]],
    [
      "Child limit reached: 1.5k of 2M tokens",
      [event({ t: "service", presentation: "error", text: "x", limit })],
    ],
    [
      "Running make check",
      [toolStart("a", "sh", { command: "make check" }), toolStart("b", "plain"), toolEnd("b", "")],
    ],
    [MASK, [agentText(SECRET)]],
    [MASK, [toolStart("c", "sh", { command: SECRET })]],
    [MASK, [toolStart("c", "sh", {}, { title: SECRET })]],
    ["plain", [toolStart("b", "plain")]],
    ["No messages yet", [toolEnd("c", "")]],
    [null, [turnStart(), toolEnd("c", "")]],
  ])("gives %j", (preview, records) => {
    expect(deriveLastMessagePreview(transcript(...records))).toBe(preview);
  });
});

describe("resolveSessionPreview", () => {
  const decrypt = async (rows: readonly DecryptedSessionMessage[]) => rows;

  function session(silentRows: number) {
    const silence = Array.from({ length: silentRows }, () => toolStart("c", "worker"));
    const rows = transcript(userText("question"), ...silence, turnEnd("cancelled"));
    const readRange = vi.fn(async (after: number, upTo: number) => rows.slice(after, upTo));
    return { tail: rows.slice(-8), readRange };
  }

  it.each([
    [3, "question", []],
    [
      100,
      "question",
      [
        [30, 94],
        [0, 30],
      ],
    ],
    [
      600,
      "worker",
      [
        [530, 594],
        [402, 530],
        [146, 402],
      ],
    ],
  ])("looks back over %i rows without text", async (silentRows, lastMessagePreview, reads) => {
    const { tail, readRange } = session(silentRows);
    const search: PreviewSearch = { searched: null };
    const preview = await resolveSessionPreview(tail, decrypt, readRange, 0, search);
    expect(preview).toEqual({ lastMessagePreview, lastTurnStopped: true });
    expect(readRange.mock.calls).toEqual(reads);

    // Ten more rows later, only the two that neither search has seen are read.
    const { tail: laterTail, readRange: readLater } = session(silentRows + 10);
    expect(await resolveSessionPreview(laterTail, decrypt, readLater, 0, search)).toEqual(preview);
    expect(readLater.mock.calls).toEqual([[silentRows + 2, silentRows + 4]]);
  });

  it("keeps the tool preview when the look-back fails, and reads no stop from copied history", async () => {
    const { tail, readRange } = session(100);
    readRange.mockRejectedValue(new Error("offline"));
    const search: PreviewSearch = { searched: { text: null, tool: null, upToSeq: 1 } };
    expect(await resolveSessionPreview(tail, decrypt, readRange, 102, search)).toEqual({
      lastMessagePreview: "worker",
    });
    expect(search.searched).toBeNull();
  });
});

it("prefers streaming text, then the preview, then the summary for a session's row", () => {
  const session = {
    lastMessageAt: 1,
    lastMessagePreview: "stored",
    metadata: { summary: { text: "summary" } },
  };
  expect(sessionPreviewText(session, { text: "**live**", thinking: false })).toBe("live");
  expect(sessionPreviewText(session, { text: SECRET, thinking: false })).toBe(MASK);
  expect(sessionPreviewText(session, { text: "hm", thinking: true })).toBe("stored");
  expect(sessionPreviewText({ ...session, lastMessagePreview: "a/**b**" })).toBe("a/**b**");
  expect(sessionPreviewText({ ...session, lastMessagePreview: null })).toBe("summary");
  expect(sessionPreviewText({ lastMessageAt: 1 })).toBe("No final message");
  expect(sessionPreviewText({})).toBe("No messages yet");
});

it.each([
  [-5, /^now$/],
  [0.99, /^now$/],
  [1, /^1m$/],
  [89, /^1h$/],
  [90, /^2h$/],
  [13 * 1440, /^13d$/],
  [13.5 * 1440, /^\D+\d+$|^\d+\D{2,}$/],
  [1e300, /^$/],
])("formats an age of %d minutes", (minutes, text) => {
  const now = Date.UTC(2026, 5, 20);
  expect(formatCompactAge(now - minutes * 60_000, now)).toMatch(text);
});
