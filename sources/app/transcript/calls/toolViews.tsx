/** The disclosure for each kind of tool: a command, a read file, a diff, or else one line. */
import {
  AgentCommandDisclosure,
  AgentDiffContainer,
  AgentDiffDisclosure,
  type AgentFileContent,
  AgentMinimalToolDisclosure,
  AgentReadFileDisclosure,
  AgentToolError,
  type AgentToolRendererOptions,
  type AgentToolViewProps,
  adaptAgentToolViewComponent,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { ScrollingOutput } from "@zanvo/zoda/agentTools/scrollingOutput";
import { isFilledText, nullableString, textOf } from "@zanvo/zoda/lib/records";
import { capitalized } from "@zanvo/zoda/lib/text";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { namesInput, recordOf } from "@zanvo/zoda/projection/messages/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  type ComponentType,
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
} from "react";
import { Text, View } from "react-native";
import { CodePanel, CodeText } from "../markdown/codeBlock";
import { MarkdownView } from "../markdown/markdownView";
import { byPosition } from "../markdown/nodeParts";
import { toolTitle } from "./callTitle";
import { commandLineOf, commandOutput } from "./commandValues";
import { statsOf } from "./editedFiles";
import { FieldList } from "./fieldList";
import { fileEdits, MAX_DIFFS } from "./fileEdits";
import { FilePath } from "./filePath";
import { filePathOf, nameBeforeFolder, shortFolder, splitPath } from "./filePaths";
import { inputFields } from "./inputFields";
import { outputText, resultText } from "./outputText";
import { type FilePatch, patchesOf } from "./patches";
import { PatchView } from "./patchView";
import { TaskList } from "./taskList";
import { tasksOf } from "./tasks";
import { SUBAGENT_TOOL, TASK_LIST_TOOL, toolKindOf } from "./toolKinds";
import { renderChevron } from "./toolRail";

/**
 * Draws a tool call as a folded title with a body that opens. The kind of the tool's name picks
 * the view for commands, read files and edits, and other tools get the one-line view. Those three
 * views also fall back to the one-line view when a call lacks what they show, so that view must
 * cope with whatever input, state or result a call has. The body is then built from the input and
 * the output, and long parts scroll inside a limited height.
 */
const MAX_BODY_HEIGHT = 360;

/** True for a call whose request the reader has just answered: it stays open where the request was. */
export const StartsOpen = createContext(false);

function CommandView({ tool }: AgentToolViewProps): ReactElement {
  const { input } = tool;
  // Read before the early return below, because React needs the same hooks on each render, and a
  // call may gain its command later.
  const startsOpen = useContext(StartsOpen);
  const command = commandLineOf(input);
  if (command === null) return <OneLineView tool={tool} />;
  return (
    <AgentCommandDisclosure
      summary={toolTitle(tool)}
      command={command}
      cwd={textOf(recordOf(input), "cwd")}
      {...commandOutput(tool)}
      emptyText={emptyOutputText(tool)}
      defaultExpanded={startsOpen}
      renderChevron={renderChevron}
    />
  );
}

/**
 * Nothing is passed for a completed call, which leaves the wording to the disclosure.
 */
function emptyOutputText(tool: StoreToolCall): string | undefined {
  if (tool.state === "running") return "No output yet";
  return tool.state === "completed" ? undefined : "No output";
}

function ReadView({ tool }: AgentToolViewProps): ReactElement {
  // Text from a call that is running, failed or stopped is not the file. Such a call, and one
  // whose result has no text, falls back to one line.
  const content = tool.state === "completed" ? resultText(tool.result) : null;
  if (!content) return <OneLineView tool={tool} />;
  return (
    <AgentReadFileDisclosure
      title={titleWithFolder(tool)}
      path={filePathOf(tool.input)}
      content={content}
      renderContent={renderFile}
      renderChevron={renderChevron}
    />
  );
}

function renderFile({ text, path }: AgentFileContent): ReactNode {
  return (
    <>
      {path && <FilePath path={path} />}
      <CodeText text={text} />
    </>
  );
}

/** Files in different folders often share a name. A patch names its files itself. */
function titleWithFolder(tool: StoreToolCall): string {
  const kind = toolKindOf(tool.name);
  const path = kind === "read" || kind === "edit" ? filePathOf(tool.input) : null;
  // The patches are looked at only when the input itself names no file.
  const [patch, ...others] = kind === "edit" && path === null ? patchesOf(tool.input) : [];
  // The first patch was split off above, so two others make "Edit 3 files".
  if (others.length > 0) return `Edit ${others.length + 1} files`;
  if (patch) return `${capitalized(patch.kind)} ${nameBeforeFolder(patch.path)}`;
  // Reading C:\shop\docs\a.png gives "Read a.png · shop/docs".
  return [toolTitle(tool), ...shortFolder(splitPath(path ?? "").folders)].join(" · ");
}

function EditView({ tool }: AgentToolViewProps): ReactNode {
  // The context is read here, ahead of the early return, to keep the order of hooks the same.
  const disclosure = { defaultExpanded: useContext(StartsOpen), renderChevron };
  const edits = fileEdits(tool.input);
  const patches = patchesOf(tool.input);
  // Edits win over patches: patches count only if there are no edits.
  const count = edits.length || patches.length;
  // A failed edit goes to the one-line view because that one shows the error message, which a diff
  // would not.
  if (count === 0 || count > MAX_DIFFS || tool.state === "error")
    return <OneLineView tool={tool} />;
  if (edits.length === 0) {
    // A patch carries no old and new text. Both stay empty, so the line counts come from the patch
    // and its lines are drawn by the patch view.
    return byPosition(patches, (file, index) => (
      <AgentDiffDisclosure
        {...disclosure}
        part={`edit ${index}`}
        filePath={nameBeforeFolder(file.path)}
        oldText=""
        newText=""
        stats={statsOf(file)}
        kindLabel={file.kind}
        renderDiff={() => diffOf(file, file.patch && <PatchView patch={file.patch} />)}
      />
    ));
  }
  // The two flags are taken out so that the rest can be spread onto the disclosure. The short name
  // must come after that spread to replace the full path, which the opened diff still shows.
  return byPosition(edits, ({ isWholeFile, replacesAll, ...edit }, index) => (
    <AgentDiffDisclosure
      {...disclosure}
      {...edit}
      part={`edit ${index}`}
      filePath={nameBeforeFolder(edit.filePath)}
      kindLabel={isWholeFile ? "write" : replacesAll ? "replace all" : "edit"}
      showLineNumbers={isWholeFile}
      renderDiff={(diff) => diffOf({ path: edit.filePath }, <AgentDiffContainer {...diff} />)}
    />
  ));
}

/**
 * The path stands outside the scrolling part, so it stays in sight while long changes scroll.
 */
function diffOf(file: Pick<FilePatch, "path" | "movePath">, lines: ReactNode): ReactElement {
  return (
    <>
      <FilePath {...file} />
      {scrolled("Changes", lines)}
    </>
  );
}

function scrolled(label: string, content: ReactNode): ReactElement {
  return (
    <ScrollingOutput label={label} style={{ maxHeight: MAX_BODY_HEIGHT }}>
      {content}
    </ScrollingOutput>
  );
}

/**
 * The description is compared with the title without its folder. Compared with "Read a.png ·
 * docs", a description "Read a.png" would look different and be shown twice.
 */
function OneLineView({ tool }: AgentToolViewProps): ReactElement {
  return (
    <AgentMinimalToolDisclosure
      title={titleWithFolder(tool)}
      description={tool.description === toolTitle(tool) ? null : nullableString(tool.description)}
      expandableContent={oneLineBody(tool)}
      defaultExpanded={useContext(StartsOpen)}
      renderChevron={renderChevron}
    />
  );
}

/**
 * Plans, task lists and sub-agent jobs have bodies of their own, but only if their input holds
 * what these need. A failed task list or sub-agent goes on to the general body, where its error is
 * shown.
 */
function oneLineBody(tool: StoreToolCall): ReactNode {
  const { input } = tool;
  const { plan, prompt } = recordOf(input);
  if (tool.name === PLAN_REVIEW_TOOL && isFilledText(plan)) return <MarkdownView text={plan} />;
  const tasks = tool.name === TASK_LIST_TOOL ? tasksOf(input) : [];
  if (tasks.length > 0 && tool.state !== "error") return <TaskList tasks={tasks} />;
  if (tool.name === SUBAGENT_TOOL && isFilledText(prompt) && tool.state !== "error")
    return <SubagentJob prompt={prompt} report={outputText(tool.result)} />;
  // An attachment's title says all that there is.
  const request = tool.name === "file" ? null : inputBody(input);
  const output = outputText(tool.result);
  // A failed call has an outcome even without output, while an empty output of another call gives
  // null.
  const outcome =
    tool.state === "error" ? (
      <AgentToolError message={output || "The tool failed."} />
    ) : (
      codeBody(output)
    );
  // With one part missing the other stands alone. With both missing this is null, so there is
  // nothing to open.
  if (!request || !outcome) return request ?? outcome;
  return (
    <View style={{ gap: SPACING.s }}>
      {request}
      {outcome}
    </View>
  );
}

/**
 * The second heading depends on the report, so a job that has not reported yet shows just what was
 * asked.
 */
function SubagentJob({
  prompt,
  report,
}: {
  readonly prompt: string;
  readonly report: string;
}): ReactElement {
  const { colors, typography } = useAgentUiTheme();
  const label = [typography.label, { fontSize: 12, color: colors.textSecondary }];
  return (
    <View style={{ gap: SPACING.s }}>
      <Text style={label}>Asked</Text>
      <MarkdownView text={prompt} />
      {report !== "" && <Text style={[label, { marginTop: SPACING.s }]}>Reported</Text>}
      {report !== "" && <MarkdownView text={report} />}
    </View>
  );
}

function inputBody(input: unknown): ReactNode {
  if (!namesInput(input)) return null;
  return (
    <CodePanel>
      {scrolled(
        "Input",
        <View style={{ padding: SPACING.m }}>
          <FieldList fields={inputFields(input)} />
        </View>,
      )}
    </CodePanel>
  );
}

/**
 * Null rather than an empty panel, since the caller tests for it to leave the outcome out.
 */
function codeBody(text: string): ReactNode {
  return text ? <CodePanel>{scrolled("Output", <CodeText text={text} />)}</CodePanel> : null;
}

function viewFor(kind: ReturnType<typeof toolKindOf>, view: ComponentType<AgentToolViewProps>) {
  return {
    // Only the name is known here, not the input or state, which is why the views decide on their
    // own fallback.
    match: (name: string) => toolKindOf(name) === kind,
    render: adaptAgentToolViewComponent(view),
  };
}

/**
 * A name has one kind, so at most one matcher applies and their order does not matter. The
 * components are adapted once, when the module loads, and so stay the same between renders.
 */
export const TOOL_VIEWS: AgentToolRendererOptions = {
  matchers: [viewFor("command", CommandView), viewFor("read", ReadView), viewFor("edit", EditView)],
  fallback: adaptAgentToolViewComponent(OneLineView),
};
