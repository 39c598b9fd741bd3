/** Finds the command for which a command line was written, and what the line's exit code tells about it. */
import { type ShellPart, splitShellCode } from "@zanvo/zoda/lib/shellCode";
import { UNFAILING_COMMAND } from "../messages/commandOutcome";

export interface MainCommand {
  /** The line succeeds only if this command does. */
  readonly tellsSuccess: boolean;
  /** The line fails only if this command does. */
  readonly tellsFailure: boolean;
  /** A part of its output may be missing. */
  readonly isCut: boolean;
}

/** A title that names only the command beside one of these leaves out nothing that matters. */
const QUIET_COMMAND =
  /^(?:cd|echo|grep|head|set|tail|true|git\s+(?:add|status|diff|log))\b(?:[^$`<>]|\$(?!\())*$/;

/** Null if the line has none, or several. */
export function readMainCommand(commandLine: string): MainCommand | null {
  const commands = splitCommands(commandLine);
  const [main, ...others] = commands.filter(({ text }) => !QUIET_COMMAND.test(text));
  if (!main || others.length > 0) return null;
  const index = commands.indexOf(main);
  const last = commands.at(-1);
  const isDecisive =
    commands[index - 1]?.separator !== "||" &&
    commands.slice(index, -1).every(({ separator }) => separator === "&&") &&
    last?.separator !== "&";
  return {
    tellsSuccess: isDecisive,
    tellsFailure:
      isDecisive &&
      commands.every((command) => command === main || UNFAILING_COMMAND.test(command.text)),
    isCut: commands.some(({ text }) => /^(?:grep|head|tail)\b/.test(text)),
  };
}

/** Leaves out the comments, changes of folder and shell options in front, which would fill a narrow line. */
export function withoutPreparation(commandLine: string): string {
  if (!/^\s*(?:#|(?:cd|set)\s)/.test(commandLine)) return commandLine;
  const commands = splitCommands(commandLine);
  const first = commands.find((command) => !isPreparation(command)) ?? commands.at(-1);
  return commandLine.slice(first?.start ?? 0);
}

function isPreparation({ text, separator }: ShellPart): boolean {
  return (
    /^(?:cd|set)\s/.test(text) &&
    QUIET_COMMAND.test(text) &&
    (separator === "&&" || separator === ";")
  );
}

function splitCommands(commandLine: string): readonly ShellPart[] {
  return splitShellCode(commandLine, ["&&", "||", ";", "|", "&"]);
}
