/*
 * Shows the message composer in its layouts and conditions, from an empty field to failed
 * attachments. Most states go through Example, which holds the text, model, mode and effort in
 * React state and lets a sample override them with props. Typing and picking therefore work, while
 * actions such as attaching or aborting go to a handler that does nothing. The autocomplete sample
 * also needs ComposerHosts around it, and takes its suggestions from fixed lists in memory.
 */
import {
  AgentInput,
  type AgentInputProps,
  CompactionRing,
  type SuggestionSource,
} from "@zanvo/zoda/agentChat/composer/composerIndex";
import { ComposerHosts, popoverPickerAdapter } from "@zanvo/zoda/app/composer/composerHosts";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { StrokeGlyph } from "@zanvo/zoda/ui/icons/strokeIcons";
import { getZanvoZodaPermissionModes } from "@zanvo/zoda/zodaSessions/models/modeTables";
import { type ReactElement, useState } from "react";
import { StyleSheet, View } from "react-native";
import { type ControlFamily, press } from "../family";

/**
 * Samples pick modes by position, the first as the default and the fourth for "Sending, without
 * asking", so a new order in the table changes what they show.
 */
const MODES = getZanvoZodaPermissionModes();
/**
 * The entries differ in which labels they have, so the picker shows rows with a description, with
 * a provider and account, and with a provider alone. Example starts with the second.
 */
const MODELS = [
  { key: "auto", name: "Auto routing", description: "Chooses a model for each message." },
  { key: "large", name: "Scripted Large", providerLabel: "Local platform", accountLabel: "Work" },
  { key: "small", name: "Scripted Small", providerLabel: "Local platform" },
  { key: "remote", name: "Remote Reasoner", providerLabel: "Example cloud" },
];
const FILES = [
  "README.md",
  "package.json",
  "src/greeting.ts",
  "src/greeting.test.ts",
  "src/index.ts",
  "tsconfig.json",
];
/**
 * Stored with their slash, whereas FILES gets its "@" when suggestions are made. Both lists then
 * hold the text that is to be inserted.
 */
const COMMANDS = ["/compact", "/loop", "/review"];
/**
 * A data URL, so the preview needs no request.
 */
const PICTURE =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkWPz/PwAEqgKjB9yrKQAAAABJRU5ErkJggg==";

const SEND_ICON = <StrokeGlyph name="arrow-up" size={16} color="#FFFFFF" accessible={false} />;

/**
 * Finds suggestions for the word being typed, whose first character selects the list.
 */
const suggest: SuggestionSource = async (word) => {
  const isCommand = word.startsWith("/");
  const matches = (isCommand ? COMMANDS : FILES.map((file) => `@${file}`)).filter((text) =>
    text.includes(word.slice(1)),
  );
  // The text doubles as the key, so the lists must not contain duplicates. The heading sits on the
  // first command alone, with the number of matches; files get none.
  return matches.map((text, index) => ({
    key: text,
    text,
    enterHint: true,
    heading: isCommand && index === 0 ? { title: "Commands", count: matches.length } : undefined,
    // Reading styles here is fine although it is declared further down, because this runs after
    // the module has loaded.
    component: () => <ControlText style={styles.suggestion}>{text}</ControlText>,
  }));
};

/** Holds the text and the settings, as a composer's host does. */
function Example({ value: initial = "", ...props }: Partial<AgentInputProps>): ReactElement {
  // The given text is just the starting value. A later change of the prop does not replace what
  // was typed.
  const [value, setValue] = useState(initial);
  const [model, setModel] = useState<AgentInputProps["modelMode"]>(MODELS[1]);
  const [mode, setMode] = useState<AgentInputProps["permissionMode"]>(MODES[0]);
  const [effort, setEffort] = useState("medium");
  // The props come last, so they win over the state above. A sample that sets permissionMode keeps
  // that mode even after another is picked. The value was taken out of the props, so the text
  // stays editable.
  return (
    <AgentInput
      value={value}
      onChangeText={setValue}
      onSend={() => setValue("")}
      placeholder="Message the agent"
      chromeRowFullBleed
      modelMode={model}
      availableModels={MODELS}
      onModelModeChange={setModel}
      permissionMode={mode}
      availableModes={MODES}
      onPermissionModeChange={setMode}
      reasoningEffort={effort}
      onReasoningEffortChange={setEffort}
      {...props}
    />
  );
}

/**
 * Must stay above the family, which reads these styles while the module loads.
 */
const styles = StyleSheet.create({
  suggestion: { paddingHorizontal: 12 },
  screen: { height: 440 },
  transcript: { flex: 1 },
  rings: { flexDirection: "row", alignItems: "center", gap: 16 },
});

/**
 * In "Loop flag" the count of 201 is one above the limit that the error names. Count and error are
 * both fixed, so typing a valid number does not clear the message. The flags also stay when
 * removed, since that handler does nothing.
 */
export const composers: ControlFamily = {
  title: "Composer",
  width: 560,
  states: {
    "Pickers and autocomplete: type @ or /": (
      <View testID="composer-screen" style={styles.screen}>
        <ComposerHosts ownerKey="example">
          <View style={styles.transcript} />
          <Example autocompleteSuggestions={suggest} nativeChromePicker={popoverPickerAdapter} />
        </ComposerHosts>
      </View>
    ),
    "Context, a run and flags": (
      <Example
        onAttachPress={press}
        contextChips={[
          { key: "folder", label: "zanvo/client", onPress: press },
          { key: "branch", label: "main" },
        ]}
        activeFlags={[
          {
            key: "zanvo:/loop",
            label: "/loop",
            detail: "2 of 5",
            updatesCount: 3,
            onUpdatesPress: press,
            latestUpdate: "Running the tests of the second round",
            actionLabel: "End",
            onAction: press,
          },
        ]}
        selectedFlags={[
          { key: "zanvo:/review", label: "/review", detail: "changes only", owner: "zanvo" },
          { key: "provider:/think", label: "/think", owner: "provider" },
        ]}
        onRemoveSelectedFlag={press}
      />
    ),
    "Working, with usage": (
      <Example
        showAbortButton
        onAbort={press}
        connectionStatus={{ dotColor: "#34C759", isPulsing: true }}
        sessionTokens={48_200}
        compactionPercent={78}
      />
    ),
    "Several lines": (
      <Example value={"Rename the module.\nThen run the tests."} onAttachPress={press} />
    ),
    Blocked: <Example value="Carry on" blockSend sendBlockedReason="The machine is offline." />,
    "Sending, without asking": <Example value="Carry on" isSending permissionMode={MODES[3]} />,
    Listening: <Example isMicActive onMicPress={press} onAttachPress={press} />,
    Attachments: (
      <Example
        onAttachPress={press}
        attachments={[
          { filename: "screenshot.png", url: PICTURE },
          { filename: "build.log", url: "attachment:build.log" },
        ]}
        onAttachmentPress={press}
        onRemoveAttachment={press}
      />
    ),
    "Failed attachment": (
      <Example
        onAttachPress={press}
        attachmentsInFlight
        attachmentFailures={[
          { id: "1", filename: "trace.zip", message: "The upload timed out.", retryable: true },
        ]}
        onRetryAttachmentFailure={press}
        onDismissAttachmentFailure={press}
      />
    ),
    "Loop flag": (
      <Example
        value="Fix the next failing test"
        selectedFlags={[{ key: "zanvo:/loop", label: "/loop", owner: "zanvo" }]}
        onRemoveSelectedFlag={press}
        loopEditor={{ count: "201", onCountChange: press, error: "Enter a number from 1 to 200." }}
      />
    ),
    Compact: <Example layout="compact" />,
    "Compact, in use": <Example layout="compact" value={"One line\nand another"} />,
    Welcome: <Example layout="welcome" borderless placeholder="What shall we build?" />,
    "Form field": (
      <Example
        layout="compact"
        fieldLayout
        fieldFontSize={13}
        sendIcon={SEND_ICON}
        value="A short note"
      />
    ),
    "Context window": (
      <View style={styles.rings}>
        <CompactionRing percent={40} />
        <CompactionRing percent={80} size={20} />
        <CompactionRing percent={95} size={20} labelInline />
      </View>
    ),
  },
};
