/** Reads a command and its output out of a call. */
import type { AgentCommandDisclosureProps } from "@zanvo/zoda/agentChat";
import {
  asArray,
  asRecord,
  isFilledText,
  isRecord,
  nullableString,
  stringifyJson,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { terminalText } from "@zanvo/zoda/lib/terminalText";
import {
  commandResultTimedOut,
  readCommandExitZoda,
} from "@zanvo/zoda/projection/messages/commandOutcome";
import { commandOf, recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { outputText } from "./outputText";

/** An agent can hand a command's arguments and environment over apart from it. */
export function commandLineOf(input: unknown): string | null {
  // Writes the variables before the command, as a shell takes them: the command "npm test" with
  // env {CI: "1"} gives "CI=1 npm test". Without a command the variables are not shown either.
  const command = commandWithArguments(input);
  const env = Object.entries(asRecord(recordOf(input).env));
  return command && [...env.map(([name, value]) => `${name}=${quoted(value)}`), command].join(" ");
}

function commandWithArguments(input: unknown): string | null {
  // The command is shell text already and stays as it is, while each argument is a single word and
  // gets quoted: "git" with ["commit", "-m", "Tidy up"] gives "git commit -m 'Tidy up'".
  const command = commandOf(input);
  return command && [command, ...asArray(recordOf(input).args).map(quoted)].join(" ");
}

/** An opened call shows a list of words as it is: ["bash", "-lc", "npm test"]. A title needs only "npm test". */
export function commandForTitle(input: unknown): string | null {
  const list = asArray(recordOf(input).command);
  const words = list.map(quoted).join(" ");
  // Only a list of exactly three words is unwrapped, since words after the script would be
  // arguments to it and would vanish from the title.
  const script = /^(?:\S*\/)?(?:ba|z)?sh -\w*c /.test(words) && list.length === 3 ? list[2] : null;
  return commandWithArguments(input) ?? (isFilledText(script) ? script : words || null);
}

function quoted(value: unknown): string {
  const text = typeof value === "string" ? value : (stringifyJson(value) ?? "");
  // A quote cannot be escaped within single quotes, so it closes them, adds an escaped quote and
  // opens them again: it's becomes 'it'\''s'. An empty text fails the pattern and shows as ''.
  return /^[\w@%+=:,./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}

export function commandOutput(
  tool: StoreToolCall,
): Pick<AgentCommandDisclosureProps, "stdout" | "stderr" | "error"> {
  const { result, state } = tool;
  const streams = recordOf(result);
  const stdout = [streams.stdout, streams.output, streams.content].find(isFilledText);
  const failure = state === "error" || tool.exitNote ? failureText(streams) : null;
  // Has to come before the fallback below, which would pass a bare exit code on as if it were
  // output.
  if (isSilent(result)) return { error: failure };
  // Without either stream as a string, the whole result is turned into text, and the state decides
  // whether it appears as error or output.
  if (typeof streams.stdout !== "string" && typeof streams.stderr !== "string") {
    return state === "error" ? { error: outputText(result) } : { stdout: outputText(result) };
  }
  return {
    stdout: stdout && terminalText(stdout).trimEnd(),
    stderr: terminalText(nullableString(streams.stderr) ?? "").trimEnd(),
    error: failure,
  };
}

/** A command without any output can still return how it ended, like {"exitZoda": 0}. */
function isSilent(result: unknown): boolean {
  if (!isRecord(result)) return false;
  // Opens one level of nested records. Numbers, booleans, null and empty texts found there count
  // as silence, but a filled text or a deeper object counts as output.
  const values = Object.values(result).flatMap((value) =>
    isRecord(value) ? Object.values(value) : value,
  );
  return values.every((value) => !isFilledText(value) && !(typeof value === "object" && value));
}

function failureText(result: UnknownRecord): string | null {
  // A timeout is asked for first, so it is named even if the result also holds an exit code.
  if (commandResultTimedOut(result)) return "Timed out";
  const exit = readCommandExitZoda(result);
  return exit === null ? null : `Exit code ${exit}`;
}
