/*
 * Shows how tool calls appear in a chat: commands, diffs, edited files, reads, bursts and plain
 * frames. The components receive fixed text and small render functions that supply the inner
 * content, such as a diff or highlighted code. Nothing runs, so a "running" command stays that
 * way. The code comes from the chat samples, which keeps the diffs here equal to the edit shown in
 * the transcripts.
 */
import {
  AgentCommandDisclosure,
  AgentDiffContainer,
  AgentDiffDisclosure,
  AgentEditedFilesSummary,
  AgentMinimalToolDisclosure,
  AgentReadFileDisclosure,
  AgentToolBurstBlock,
  AgentToolError,
  AgentToolFrame,
  AgentToolRailIndicator,
  AgentToolSection,
} from "@zanvo/zoda/agentChat";
import { CodeText } from "@zanvo/zoda/app/transcript/markdown/codeBlock";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { type ControlFamily, press } from "../family";
import { LONG_FILE, NEW_CODE, OLD_CODE } from "./chatSamples";

/**
 * The rows cover an ordinary edit, a file without a diff, a moved file and one without a kind
 * label. The counts are typed in and not computed: 2 and 2 fit the difference between OLD_CODE and
 * NEW_CODE, but the other rows open the same diff whatever their numbers say.
 */
const files = [
  { key: "retry", filePath: "src/net/retry.ts", kindLabel: "edit", additions: 2, deletions: 2 },
  {
    key: "logo",
    filePath: "assets/logo.png",
    kindLabel: "add",
    additions: 0,
    deletions: 0,
    hasDiff: false,
  },
  {
    key: "wait",
    filePath: "src/wait.ts",
    movePath: "src/time/wait.ts",
    additions: 120,
    deletions: 14,
  },
  { key: "readme", filePath: "README.md", additions: 3, deletions: 0 },
];

/**
 * The second command has no output at all, to show an expanded call with nothing but its command.
 * The burst uses the tool's name as its key, so names must not repeat. The frames are made from a
 * list of statuses, and just the "error" one gets a result section; for the others the condition
 * yields false, which React does not render.
 */
export const toolCalls: ControlFamily = {
  title: "Tool calls",
  width: 380,
  states: {
    Commands: (
      <>
        <AgentCommandDisclosure
          defaultExpanded
          summary="Run npm test"
          command="npm test"
          cwd="~/code/client"
          stdout="11 passed"
          stderr="1 test is slow"
          error="Exit code 1"
        />
        <AgentCommandDisclosure defaultExpanded summary="Run touch notes" command="touch notes" />
        <AgentCommandDisclosure
          summary="Run npm run build"
          command="npm run build"
          tone="running"
        />
      </>
    ),
    Diff: (
      <AgentDiffDisclosure
        defaultExpanded
        filePath="src/retry.ts"
        movePath="src/net/retry.ts"
        kindLabel="edit"
        oldText={OLD_CODE}
        newText={NEW_CODE}
        renderDiff={(diff) => <AgentDiffContainer {...diff} />}
      />
    ),
    "Edited files": (
      <AgentEditedFilesSummary
        files={files}
        renderDiff={() => <AgentDiffContainer oldText={OLD_CODE} newText={NEW_CODE} />}
      />
    ),
    "Read, one line, burst": (
      <>
        <AgentReadFileDisclosure
          path="src/lines.ts"
          content={LONG_FILE}
          renderContent={({ text }) => <CodeText text={text} />}
          onOpenFullView={press}
          renderOpenIcon={({ color }) => <ControlGlyph name="maximize" size={13} color={color} />}
        />
        <AgentMinimalToolDisclosure
          title="Updated the todo list"
          leadingStatusColor="#34D399"
          description="Two items are left."
        />
        <AgentToolBurstBlock
          title="Read 2 files"
          tools={["retry.ts", "client.ts"]}
          keyExtractor={String}
          renderTool={(name) => <AgentMinimalToolDisclosure title={`Read ${name}`} />}
        />
      </>
    ),
    Frames: ["completed", "running", "error"].map((status) => (
      <AgentToolFrame
        key={status}
        title="Fetch"
        description="https://example.com"
        icon={<ControlGlyph name="globe" />}
        statusIndicator={<AgentToolRailIndicator status={status} />}
      >
        {status === "error" && (
          <AgentToolSection title="Result">
            <AgentToolError
              message="<tool_use_error>The host did not respond.</tool_use_error>"
              warningIcon={<ControlGlyph name="triangle-alert" />}
            />
          </AgentToolSection>
        )}
      </AgentToolFrame>
    )),
  },
};
