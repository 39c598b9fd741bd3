import { expect, it } from "vitest";
import { hostileTexts } from "../testing/hostileTexts";
import { compactSessionPreviewText } from "./previewText";
import {
  containsSensitiveValue,
  detectPotentialSensitiveValues,
  detectSensitiveValues,
  normalizeSensitiveName,
  replaceSensitiveValues,
  sensitiveValueAt,
} from "./sensitiveValues";

const mixed = (length: number): string => "a1B2c3D4e5".repeat(7).slice(0, length);
const keyLine = (edge: string): string => `-----${edge} RSA PRIVATE KEY-----`;

function findings(text: string): string[][] {
  return [...detectSensitiveValues(text), ...detectPotentialSensitiveValues(text)].map((match) => [
    match.suggestedName,
    sensitiveValueAt(text, match),
  ]);
}

it.each([
  ["GITLAB_TOKEN", "use ", `glpat-${mixed(20)}`, "- now"],
  ["GITHUB_TOKEN", "(", `ghp_${mixed(60)}`, ")"],
  ["GITHUB_TOKEN", "", `github_pat_${mixed(40)}`, ""],
  ["API_KEY", "OPEN_API_KEY=", `sk-${mixed(20)}`, ""],
  ["AWS_ACCESS_KEY_ID", "", `AKIA${mixed(16).toUpperCase()}`, ""],
  ["SLACK_TOKEN", "", `xoxb-${mixed(20)}`, ""],
  ["PRIVATE_KEY", "a", `${keyLine("BEGIN")}\nabc\n${keyLine("END")}`, "b"],
  ["PRIVATE_KEY", "still streaming: ", `${keyLine("BEGIN")}\nabc\ndef`, ""],
  ["DB_PASSWORD", "A=1\n\n export db_password = '", "12345678", "' # note"],
  ["DB_PASSWORD", "SENTRY_DSN=\r\nDB_PASSWORD=", "ab#cd=$1", " # note"],
  ["DB_PASSWORD", "SENTRY_DSN= # none\nDB_PASSWORD=", "#Tr0ub4dor", "\nPORT=3000"],
  ["DB_PASSWORD", `DB_PASSWORD="`, "it's a horse", '"'],
  ["DB_PASSWORD", `DB_PASSWORD="`, String.raw`a\"b c\"d e`, '" # "quoted"'],
  ["POSTGRES_PASSWORD", "environment:\n  - POSTGRES_PASSWORD=", "hunter2secret", "\n"],
  ["POSTGRES_PASSWORD", "environment:\n  POSTGRES_PASSWORD: ", "hunter2hunter2", "\n"],
  ["POSTGRES_PASSWORD", "docker run -e POSTGRES_PASSWORD=", "Winter2026!", " postgres"],
  ["APIKEY", '{"user":"ada","apiKey":"', "9f8e7d6c5b4a", '"}'],
  ["PASSWORD", "DATABASE_URL=postgres://shop:", "S3cr3t!pw", "@db:5432/shop"],
  ["BEARER_TOKEN", "authorization: bearer ", `${mixed(20)}==`, ""],
  ["JWT_TOKEN", "eyJ- ", `eyJ${mixed(8)}.${mixed(8)}.${mixed(50)}`, "."],
  ["POTENTIAL_SECRET", "", mixed(48), ""],
])("finds a %s (%#)", (name, before, secret, after) => {
  expect(findings(before + secret + after)).toEqual([[name, secret]]);
  expect(containsSensitiveValue(before + secret + after)).toBe(true);
});

it.each([
  "TOKEN=1234567",
  `TOKEN=\${OTHER_NAME}`,
  "SEARCH_PATH=/usr/local/share",
  "DB_PASSWORD=\nAPI_KEY= # required\nPROJECT_NAME=shop-frontend",
  "Token\n=============",
  "password: string; privateKey: Uint8Array; token: TokenV2Kind",
  "apiKey: process.env.API_KEY_2, secret: db-credentials-v2, password: 'required|min:8'",
  "Unexpected token: identifier2. The token: 2026-12-28T10:00:00Z",
  "Client(api_key=settings.s3_api_key), --set existingSecret=db-credentials-v2, ?pageToken=next2page",
  "ssh -o private_key=~/.ssh/id_ed25519, babel --compat=chrome58, --design-token=colorBlue500",
  `docker run -e NPM_TOKEN=$NPM_TOKEN2 -e API_KEY=your-api-key`,
  "postgres://postgres:postgres@localhost:5432/app, https://example.com:8080/@ada/post1",
  `Bearer ${mixed(19)}`,
  `task-${mixed(20)}`,
  "0123456789abcdef".repeat(4),
  "a-rather-long-name-of-a-branch-with-many-words-2026",
  "ab123".repeat(10),
])("finds nothing in %j", (text) => {
  expect(findings(text)).toEqual([]);
});

it("replaces secrets by references, and overlapping ones by a single reference", () => {
  const text = `PASSWORD=12345678\nglpat-ab-sk-${mixed(20)} end`;
  const matches = detectSensitiveValues(text);
  expect(matches).toHaveLength(3);
  expect(replaceSensitiveValues(text, matches, ["db pass", null, "inner"])).toBe(
    `PASSWORD=\${DB_PASS}\n\${GITLAB_TOKEN} end`,
  );
  expect(() => replaceSensitiveValues(text, matches, [])).toThrow("needs a replacement name");
});

it.each([
  [" api key! ", "API_KEY"],
  ["2fa code", "SECRET_2FA_CODE"],
  ["***", "SECRET"],
])("normalizes the name %j", (name, normalized) => {
  expect(normalizeSensitiveName(name)).toBe(normalized);
});

// A quadratic search of any of these takes minutes, and the test times out.
it("scans and previews hostile text in linear time", () => {
  for (const text of hostileTexts(400_000)) {
    expect(() => [
      detectPotentialSensitiveValues(text),
      compactSessionPreviewText(text),
    ]).not.toThrow();
  }
});
