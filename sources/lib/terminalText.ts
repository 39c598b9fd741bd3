/** A line break, a return, a backspace, a move or erasure, any other control sequence, or plain text. */
const PIECES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control sequences are made of them
  /[\n\r\b]|(?:\u001B\[|\u009B)(\d*)([ABGJK])|(?:\u001B\[|\u009B)[0-?]*[ -/]*[@-~]|\u001B\][^\u0007\u001B]*(?:\u0007|\u001B\\)?|\u001B[ -/]*[0-~]|[^\n\r\b\u001B\u009B]+/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: see above
const CONTROLS = /[\r\b\u001B\u009B]/;

/** A program's output as the terminal would have left it: without colours and earlier progress. */
export function terminalText(output: string): string {
  const text = output.replaceAll("\r\n", "\n");
  if (!CONTROLS.test(text)) return text;
  const lines = [""];
  let row = 0;
  let isAtStart = true;
  let stepsBack = 0;
  for (const [piece, count, move] of text.matchAll(PIECES)) {
    const line = lines[row] ?? "";
    const steps = Number(count) || 1;
    if (piece === "\b") stepsBack += 1;
    else if (piece === "\r" || (move === "G" && steps === 1)) isAtStart = true;
    else if (piece === "\n") {
      row += 1;
      lines[row] ??= "";
      isAtStart = true;
    } else if (move === "A") row = Math.max(0, row - steps);
    else if (move === "B") row = Math.min(lines.length - 1, row + steps);
    else if (move === "K" && (isAtStart || count === "2")) lines[row] = "";
    else if (move === "J" && !Number(count)) lines.length = row + 1;
    else if (!CONTROLS.test(piece)) {
      // What is shorter than the line before it would leave the end of that line behind.
      lines[row] = isAtStart ? piece : line.slice(0, line.length - stepsBack) + piece;
      isAtStart = false;
    }
    if (piece !== "\b") stepsBack = 0;
  }
  return lines.join("\n");
}
