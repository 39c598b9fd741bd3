/*
 * Exercises the rewriting of generated-file addresses in a history and the wording of refused fork
 * requests. Most text cases put a long session address into a template and expect the short path
 * back, or expect the text to stay and no file to be listed. The others cover merging, refused
 * references, wrapped envelopes and the limit on files.
 */
import { expect, test } from "vitest";
import { prepareForkArtifacts } from "./forkArtifacts";
import { readableForkArtifactRequestError } from "./forkRequestErrors";

const SERVER = "https://code.example";
/**
 * The encoded session id decodes to "a b", the value expected in the artifacts below.
 */
const LONG = `${SERVER}/v3/sessions/a%20b/artifacts/file_1`;
const SHORT = "/v1/files/file_1";

const user = (text: string) => ({ role: "user", content: { text } });
const event = (ev: object) => ({ role: "session", content: { id: "e", role: "agent", ev } });
const file = (fields: object = {}) =>
  event({ t: "file", ref: "file_1", name: "a.png", size: 3, ...fields });

// Each $ marks an address. Several cases place it after something that only looks like an open
// link or code: an escaped bracket, a parenthesis inside a title, or a fence closed by a longer
// run.
test.each([
  "see $ now",
  '[a]($ "a ) title") and [b](<$>)',
  "<$>",
  "[a](x_(1)\\)) and [b]( $ )",
  "~~struck~~ $",
  "not ~~~ a fence $",
  "[a\n](x $",
  "[a\\](x $",
  '[a](x "(") $',
  "[a](<(>) $",
  "```\ncode\n````\n$",
  "``a ` b`` $",
])("the address in %j is rewritten", (template) => {
  expect(prepareForkArtifacts([user(template.replaceAll("$", LONG))], SERVER)).toEqual({
    records: [user(template.replaceAll("$", SHORT))],
    artifacts: [{ ref: "file_1", referencedSessionId: "a b" }],
  });
});

// These addresses sit in code, in a link's title part or in an unclosed link, or are not exact: a
// query, a trailing full stop, another origin or a user name each rules them out.
test.each([
  `\`${LONG}\``,
  `an unmatched \` ${LONG}`,
  `  ~~~\n${LONG}\n~~~`,
  `\`\`\`\`\n\`\`\`\n${LONG}`,
  `text\n~~~\n${LONG}`,
  `[a](x (y) ${LONG} )`,
  `[never closed](x ${LONG}`,
  `${LONG}?x=1 ${SHORT}. https://other.example${SHORT} //code.example${SHORT}`,
  `https://user@code.example${SHORT}`,
])("the text %j stays", (text) => {
  expect(prepareForkArtifacts([user(text)], SERVER)).toEqual({
    records: [user(text)],
    artifacts: [],
  });
});

test("file events and links to one file merge into one artifact", () => {
  // Another origin with a canonical path is accepted here because the event also gives a type.
  const url = `https://cdn.example${SHORT}`;
  const fields = { mimeType: "image/png" };
  const records = [file({ ...fields, url }), event({ t: "tool-call-end", result: LONG })];
  const before = structuredClone(records);
  expect(prepareForkArtifacts(records, SERVER)).toEqual({
    records: [file({ ...fields, url: SHORT }), event({ t: "tool-call-end", result: SHORT })],
    artifacts: [
      {
        ref: "file_1",
        referencedSessionId: "a b",
        originalUrls: [url],
        expectedName: "a.png",
        expectedSize: 3,
        expectedMimeType: "image/png",
      },
    ],
  });
  // The copy taken before the call shows that the input records were not changed in place.
  expect(records).toEqual(before);
});

// The size is one byte over the limit. The upper-case path matches the case-insensitive patterns
// but not the canonical spelling, and %E0 alone is no complete UTF-8 sequence, so decoding it
// throws.
test.each([
  ["too large", [file({ size: 8_388_609 })]],
  ["a negative size", [file({ size: -1 })]],
  ["a blank name", [file({ name: " " })]],
  ["no path of a file", [file({ url: "/v1/other" })]],
  ["a query", [file({ url: `${SHORT}?x` })]],
  ["no file id", [file({ ref: "../x" })]],
  ["a path in upper case", [file({ url: "/V1/FILES/file_1" })]],
  ["another file's url", [file({ url: "/v1/files/file_2" })]],
  ["another origin without a type", [file({ url: `https://cdn.example${SHORT}` })]],
  ["two sizes", [file(), file({ size: 4 })]],
  ["a broken session id", [user("/v3/sessions/%E0/artifacts/file_1")]],
])("a reference with %s is refused", (_name, records) => {
  expect(() => prepareForkArtifacts(records, SERVER)).toThrow("cannot be verified");
});

test("an agent's text is rewritten, also in a wrapped envelope", () => {
  const records = (text: string) => {
    const plain = event({ t: "text", text });
    return [plain, { role: "session", content: { type: "session", data: plain.content } }];
  };
  expect(prepareForkArtifacts(records(LONG), SERVER).records).toEqual(records(SHORT));
});

test("a 33rd file is refused", () => {
  // file_0 to file_32 make 33 different files, one more than allowed.
  const text = Array.from({ length: 33 }, (_, index) => `/v1/files/file_${index}`).join(" ");
  expect(() => prepareForkArtifacts([user(text)], SERVER)).toThrow("more than 32 generated files");
});

// The refusal is recognised from fields or from the message alone, but not with a 5xx status.
// "constructor" checks that a name inherited by plain objects does not count as a known code.
test.each([
  [{ status: 409, zoda: "fork_artifact_expired" }, true],
  [new Error("409 Conflict: fork_artifact_expired"), true],
  [{ status: 500, zoda: "fork_artifact_expired" }, false],
  [{ status: 409, zoda: "constructor" }, false],
])("the failure %o becomes a sentence: %s", (failure, isReadable) => {
  const readable = readableForkArtifactRequestError(failure);
  expect(readable?.message.includes("has expired") ?? false).toBe(isReadable);
});
