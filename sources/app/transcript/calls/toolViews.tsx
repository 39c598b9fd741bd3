/** The disclosure for each kind of tool: a command, a read file, a diff, or else one line. */
import {
  AgentCommandDisclosure,
  AgentDiffContainer,
  AgentDiffDisclosure,
  type AgentDiffDisclosureProps,
  type AgentFileContent,
  AgentMinimalToolDisclosure,
  AgentReadFileDisclosure,
  AgentToolError,
  type AgentToolRendererOptions,
  type AgentToolViewProps,
  adaptAgentToolViewComponent,
  useAgentUiTheme,
} from "@zanvo/zoda/agentChat";
import { isFilledText, nullableString, textOf } from "@zanvo/zoda/lib/records";
import { PLAN_REVIEW_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import { namesInput, recordOf, resultTextOf } from "@zanvo/zoda/projection/turns/toolValues";
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import {
  type ComponentType,
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
} from "react";
import { ScrollView, Text, View } from "react-native";
import { CodeBlock, CodePanel, CodeText } from "../markdown/codeBlock";
import { MarkdownView } from "../markdown/markdownView";
import { byPosition } from "../markdown/nodeParts";
import { toolTitle } from "./callTitle";
import { commandLineOf, commandOutput } from "./commandValues";
import { statsOf } from "./editedFiles";
import { FieldList } from "./fieldList";
import { fileEdits, MAX_DIFFS } from "./fileEdits";
import { nameBeforeFolder } from "./filePaths";
import { inputFields } from "./inputFields";
import { outputText } from "./outputText";
import { patchesOf } from "./patches";
import { PatchView } from "./patchView";
import { TaskList } from "./taskList";
import { tasksOf } from "./tasks";
import { SUBAGENT_TOOL, TASK_LIST_TOOL, toolKindOf } from "./toolKinds";
import { renderChevron } from "./toolRail";

const MAX_BODY_HEIGHT = 360;

/** True for a call whose request the reader has just answered: it stays open where the request was. */
export const StartsOpen = createContext(false);

function CommandView({ tool }: AgentToolViewProps): ReactElement {
  const { input } = tool;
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

function emptyOutputText(tool: StoreToolCall): string | undefined {
  if (tool.state === "running") return "No output yet";
  return tool.state === "completed" ? undefined : "No output";
}

function ReadView({ tool }: AgentToolViewProps): ReactElement {
  const content = tool.state === "completed" ? resultTextOf(tool.result) : "";
  if (!content) return <OneLineView tool={tool} />;
  return (
    <AgentReadFileDisclosure
      title={toolTitle(tool)}
      content={content}
      renderContent={renderFile}
      renderChevron={renderChevron}
    />
  );
}

function renderFile({ text }: AgentFileContent): ReactNode {
  return <CodeText text={text} />;
}

function EditView({ tool }: AgentToolViewProps): ReactNode {
  const disclosure = { defaultExpanded: useContext(StartsOpen), renderChevron };
  const edits = fileEdits(tool.input);
  const patches = patchesOf(tool.input);
  const count = edits.length || patches.length;
  if (count === 0 || count > MAX_DIFFS || tool.state === "error")
    return <OneLineView tool={tool} />;
  if (edits.length === 0) {
    return byPosition(patches, ({ path, patch }, index) => (
      <AgentDiffDisclosure
        {...disclosure}
        part={`edit ${index}`}
        filePath={nameBeforeFolder(path)}
        oldText=""
        newText=""
        stats={statsOf(patch)}
        kindLabel="edit"
        renderDiff={() => scrolled(<PatchView patch={patch} />)}
      />
    ));
  }
  return byPosition(edits, ({ isWholeFile, replacesAll, ...edit }, index) => (
    <AgentDiffDisclosure
      {...disclosure}
      {...edit}
      part={`edit ${index}`}
      filePath={nameBeforeFolder(edit.filePath)}
      kindLabel={isWholeFile ? "write" : replacesAll ? "replace all" : "edit"}
      showLineNumbers={isWholeFile}
      renderDiff={renderDiff}
    />
  ));
}

const renderDiff: AgentDiffDisclosureProps["renderDiff"] = (diff) =>
  scrolled(<AgentDiffContainer {...diff} />);

function scrolled(content: ReactElement): ReactElement {
  return (
    <ScrollView nestedScrollEnabled tabIndex={0} style={{ maxHeight: MAX_BODY_HEIGHT }}>
      {content}
    </ScrollView>
  );
}

function OneLineView({ tool }: AgentToolViewProps): ReactElement {
  const title = toolTitle(tool);
  return (
    <AgentMinimalToolDisclosure
      title={title}
      description={tool.description === title ? null : nullableString(tool.description)}
      expandableContent={oneLineBody(tool)}
      defaultExpanded={useContext(StartsOpen)}
      renderChevron={renderChevron}
    />
  );
}

function oneLineBody(tool: StoreToolCall): ReactNode {
  const { input } = tool;
  const { plan, prompt } = recordOf(input);
  if (tool.name === PLAN_REVIEW_TOOL && isFilledText(plan)) return <MarkdownView text={plan} />;
  const tasks = tool.name === TASK_LIST_TOOL ? tasksOf(input) : [];
  if (tasks.length > 0 && tool.state !== "error") return <TaskList tasks={tasks} />;
  if (tool.name === SUBAGENT_TOOL && isFilledText(prompt) && tool.state !== "error")
    return <SubagentJob prompt={prompt} report={outputText(tool.result)} />;
  const request = isDescribedByTitle(tool.name) ? null : inputBody(input);
  const output = outputText(tool.result);
  const outcome =
    tool.state === "error" ? (
      <AgentToolError message={output || "The tool failed."} />
    ) : (
      codeBody(output)
    );
  if (!request || !outcome) return request ?? outcome;
  return (
    <View style={{ gap: SPACING.s }}>
      {request}
      {outcome}
    </View>
  );
}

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

/** For any other tool, only its input says what the agent did. */
function isDescribedByTitle(toolName: string): boolean {
  const kind = toolKindOf(toolName);
  return toolName === "file" || kind === "read" || kind === "search" || kind === "list";
}

function inputBody(input: unknown): ReactNode {
  if (!namesInput(input)) return null;
  return (
    <CodePanel maxHeight={MAX_BODY_HEIGHT}>
      <View style={{ padding: SPACING.m }}>
        <FieldList fields={inputFields(input)} />
      </View>
    </CodePanel>
  );
}

function codeBody(text: string): ReactNode {
  return text ? <CodeBlock text={text} maxHeight={MAX_BODY_HEIGHT} /> : null;
}

function viewFor(kind: ReturnType<typeof toolKindOf>, view: ComponentType<AgentToolViewProps>) {
  return {
    match: (name: string) => toolKindOf(name) === kind,
    render: adaptAgentToolViewComponent(view),
  };
}

export const TOOL_VIEWS: AgentToolRendererOptions = {
  matchers: [viewFor("command", CommandView), viewFor("read", ReadView), viewFor("edit", EditView)],
  fallback: adaptAgentToolViewComponent(OneLineView),
};
