/**
 * What the scripted agent does with a message:
 * - "echo <text>": responds with the text.
 * - "wait": streams a line and works until it is stopped.
 * - "fail": ends the turn with an error.
 * - "ask me": raises a human task, which arrives in the notification center.
 * - "a long task": works through some hundred calls, with a question, a plan and several requests.
 * - "a long session": fills the session with a hundred finished turns.
 * - anything else: asks to run a command, edits a file and responds in markdown.
 */
import { runCommand } from "./git";
import { longSession, longTask } from "./longTask";
import type { Turn } from "./turn";
import type { Workbench } from "./workbench";

const COMMAND = "git status";
const EDITED_FILE = "src/greeting.ts";

/** A plain chat has no workbench. */
export async function runScript(
  turn: Turn,
  message: string,
  workbench: Workbench | null,
): Promise<void> {
  if (message.startsWith("echo ")) return turn.say(message.slice("echo ".length));
  if (message === "fail") throw new Error("The scripted agent failed, as it was asked to.");
  if (message === "wait") {
    await turn.stream("Working until you stop me.");
    return turn.workUntilStopped();
  }
  if (!workbench) return turn.say("This is a **plain chat**, so I have no tools here.");
  if (message === "ask me") {
    workbench.humanTasks.raise({ prompt: "Publish the new greeting?" });
    return turn.say("I raised a question for you. You will find it in the **notifications**.");
  }
  // A phone's keyboard begins a message with a capital letter.
  if (/^a long task$/i.test(message)) return longTask(turn, workbench);
  if (/^a long session$/i.test(message)) return longSession(turn, workbench);
  return changeGreeting(turn, workbench);
}

async function changeGreeting(turn: Turn, { folder, files }: Workbench): Promise<void> {
  await turn.say("Before changing a file I should know the state of the repository.", true);
  await turn.say("I will check the working tree first.");
  const allowed = await turn.callTool({
    name: "znv_bash",
    args: { command: COMMAND },
    asks: `Run ${COMMAND}`,
    run: () => runCommand(folder, COMMAND),
  });
  if (!allowed) return turn.say("You denied the command, so I changed nothing.");

  const file = await files.read(EDITED_FILE);
  const before = Buffer.from(file.content, "base64").toString();
  const after = before.replace(/Hello!*/, "$&!");
  await turn.callTool({
    name: "znv_edit",
    args: { path: EDITED_FILE, old_string: before, new_string: after },
    async run() {
      await files.write(EDITED_FILE, Buffer.from(after), file.hash);
      return `Edited ${EDITED_FILE}.`;
    },
  });
  await turn.say(summaryOf(after));
}

function summaryOf(source: string): string {
  return [
    "## Done",
    "The greeting is now a little **more cheerful**:",
    `\`\`\`ts\n${source.trimEnd()}\n\`\`\``,
    `- Checked the working tree with \`${COMMAND}\`\n- Edited \`${EDITED_FILE}\``,
    "I am a scripted agent. You can also send *a long task*, *wait*, *fail*, *ask me* or *echo* and a text.",
  ].join("\n\n");
}
