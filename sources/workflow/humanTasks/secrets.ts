/** Keeps credentials out of human tasks, which are shown on every device of the account. */
import { isOneOf } from "@zanvo/zoda/lib/records";
import { FORBIDDEN_ERROR_FIELDS } from "../contract/typedErrors";
import { isContainer } from "../jsonValues";
import { type Findings, finding } from "./diagnostics";

const TOKEN = /github_pat_\w|(?:gh[po]|sk_live)_[a-z0-9]|xox[baprs]-[a-z0-9-]/i;
/** These must begin a word: "task-list" and "risk-free" contain "sk-" but are no keys. */
const TOKEN_AS_WORD = /(?:^|[^a-z0-9])(?:sk-[a-z0-9]|bearer\s+[\w.-])/i;
const PRIVATE_KEY_MARKER = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY/i;
const SECRET_WORD = /secret|token|password|authorization|cookie|credential|apikey|privatekey/i;

export function looksLikeSecret(value: unknown): boolean {
  return (
    typeof value === "string" &&
    [TOKEN, TOKEN_AS_WORD, PRIVATE_KEY_MARKER].some((pattern) => pattern.test(value))
  );
}

export function looksLikeSecretName(name: string): boolean {
  return SECRET_WORD.test(name) || isOneOf(FORBIDDEN_ERROR_FIELDS, name);
}

/** Finds secret-named fields and credential-shaped text. Iterative, so any depth and cycles are safe. */
export function* validateSecretObject(payload: unknown, basePath: string): Findings {
  const pending = [{ name: "", value: payload, path: basePath }];
  const visited = new Set<object>();
  for (let next = pending.pop(); next; next = pending.pop()) {
    const { name, value, path } = next;
    if (looksLikeSecretName(name)) {
      yield finding(
        "secret_in_human_task",
        "Human-task payloads cannot carry secret fields.",
        path,
      );
    } else if (looksLikeSecret(value)) {
      yield finding("secret_in_human_task", "Human-task payloads cannot carry secrets.", path);
    } else if (isContainer(value) && !visited.has(value)) {
      visited.add(value);
      for (const [key, member] of Object.entries(value).reverse()) {
        pending.push({ name: key, value: member, path: `${path}/${key}` });
      }
    }
  }
}
