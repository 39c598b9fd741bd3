/** CSI, OSC (which ends with BEL or ESC \) and the short escape sequences. */
const CONTROL_SEQUENCES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these sequences begin with one
  /\u001B(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001B]*(?:\u0007|\u001B\\)?|[ -/]*[0-~])/g;
/** What a program wrote before it returned to the start of the line and wrote it anew. */
const OVERWRITTEN = /^.*\r(?!$)/gm;

/** A program's output as the terminal would have left it: without colours and earlier progress. */
export function terminalText(output: string): string {
  return output.replace(CONTROL_SEQUENCES, "").replaceAll("\r\n", "\n").replace(OVERWRITTEN, "");
}
