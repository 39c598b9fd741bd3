/*
 * Drives the session transcript through an in-memory chat and checks what is rendered again, what
 * order the rows have and when the list follows its newest row. The main group runs once for each
 * platform's list, so `open` loads the modules afresh for every test and hands back the chat
 * together with the mocks that count renders. The last two tests use the statically imported
 * modules instead: one covers subscribing and unmounting, the other the footer's pure rules.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { describe, expect, test, vi } from "vitest";
import type {
  AgentDisplaySnapshot,
  AgentMessageRenderArgs,
} from "../displayItems/displayItemRenderer";
import { AgentChatProvider } from "../runtime/chatRuntime";
import { agentText, createTestChat, userText } from "../testing/testChat";
import { AgentSessionDisplayTranscript } from "./sessionTranscript";
import { getAgentTranscriptFooterState } from "./transcriptFooter";

/** The hook is passed in because each test loads the list anew, for its platform. */
function Row({ id, useIntent }: { id: string; useIntent: () => () => void }) {
  return <Text onPress={useIntent()}>{id}</Text>;
}

describe.each([
  ["the browser's list", false],
  ["the phone's list", true],
])("%s", (_, isNativeBuild) => {
  async function open() {
    // The platform flag is read from a module, so cached modules have to go before the mock can
    // reach the list. `doMock` affects only later imports, hence the dynamic ones below it.
    vi.resetModules();
    vi.doMock("@zanvo/zoda/platform/target", async (load) => ({
      ...(await load<object>()),
      isNativeBuild,
    }));
    // The provider shadows the static import on purpose: after the reset a provider from the old
    // module would hold another React context than the transcript reads.
    const { AgentChatProvider } = await import("../runtime/chatRuntime");
    const { useAgentTranscriptReaderIntent } = await import("./readerIntent");
    const { AgentSessionDisplayTranscript } = await import("./sessionTranscript");

    const renderMessage = vi.fn(({ message }: AgentMessageRenderArgs) => (
      <Row id={message.id} useIntent={useAgentTranscriptReaderIntent} />
    ));
    const renderFooter = vi.fn(({ streaming }: AgentDisplaySnapshot) => (
      <Text>{streaming?.text}</Text>
    ));
    const onStuckToBottomChange = vi.fn();
    const chat = createTestChat({ messages: [userText("question"), agentText("answer")] });
    const view = (sessionId: string) => (
      <AgentChatProvider runtime={chat}>
        <AgentSessionDisplayTranscript
          messageOrder="oldest-first"
          {...{ sessionId, renderMessage, renderFooter, onStuckToBottomChange }}
        />
      </AgentChatProvider>
    );
    const { rerender } = render(view("first"));
    return {
      chat,
      renderMessage,
      renderFooter,
      onStuckToBottomChange,
      switchSession: () => rerender(view("second")),
    };
  }

  test("a streamed piece reaches the footer and renders no row again", async () => {
    const { chat, renderMessage } = await open();
    // One call for each of the two messages, even though subscribing makes the transcript read its
    // source a second time.
    expect(renderMessage).toHaveBeenCalledTimes(2);
    for (const text of ["He", "Hello"]) act(() => chat.change({ streaming: { text } }));
    screen.getByText("Hello");
    expect(renderMessage).toHaveBeenCalledTimes(2);

    act(() => chat.append(userText("next")));
    await screen.findByText("next");
  });

  test("a change of another session renders nothing", async () => {
    const { chat, renderMessage, renderFooter } = await open();
    // Counts are compared with those taken after mounting, as the footer may have rendered more
    // than once by then.
    const before = [renderMessage.mock.calls.length, renderFooter.mock.calls.length];
    act(() => chat.change({}));
    expect([renderMessage.mock.calls.length, renderFooter.mock.calls.length]).toEqual(before);
  });

  test("the newest row is at the bottom, and rows follow the session and the settings", async () => {
    const { chat, renderMessage } = await open();
    const rows = screen.getAllByText(/question|answer/).map((row) => row.textContent);
    // The phone's list is rendered upside down.
    expect(isNativeBuild ? rows.reverse() : rows).toEqual(["question", "answer"]);
    for (const change of [{ session: { thinking: true } }, { settings: { a: 1 } }]) {
      act(() => chat.change(change));
      expect(renderMessage.mock.lastCall?.[0].state).toMatchObject(change);
    }
  });

  test("a row can stop the following; the pill or another session resumes it", async () => {
    const { onStuckToBottomChange, switchSession } = await open();
    const pill = () => screen.queryByRole("button", { name: "Jump to latest message" });
    fireEvent.click(screen.getByText("answer"));
    // The query fails unless exactly one button exists, so it also proves that the press on the
    // row brought up the pill.
    fireEvent.click(screen.getByRole("button"));
    expect(pill()).toBeNull();
    fireEvent.click(screen.getByText("answer"));
    expect(pill()).not.toBeNull();
    switchSession();
    expect(pill()).toBeNull();
    // In order: following at mount, stopped by the row, resumed by the pill, stopped by the row
    // again, resumed by the other session.
    expect(onStuckToBottomChange.mock.calls.flat()).toEqual([true, false, true, false, true]);
  });
});

test("a change just before the subscription is shown, and unmounting unsubscribes", () => {
  const chat = createTestChat();
  const unsubscribe = vi.fn();
  // The message is added without calling the listener, so it shows only because the transcript
  // reads its source once more after subscribing.
  const subscribe = () => {
    chat.append(userText("early"));
    return unsubscribe;
  };
  const { unmount } = render(
    <AgentChatProvider runtime={{ ...chat, subscribe }}>
      <AgentSessionDisplayTranscript
        sessionId="s"
        renderMessage={({ message }) => <Text>{message.id}</Text>}
      />
    </AgentChatProvider>,
  );
  screen.getByText("early");
  unmount();
  expect(unsubscribe).toHaveBeenCalledOnce();
});

// Blank text counts as none and brings the pill, while " a" keeps its leading space. Reasoning "a"
// is hidden by "off", which brings the pill, and shown by "titles", which removes it.
test.each([
  [{ text: " " }, "full", null, true],
  [{ text: " a" }, undefined, " a", false],
  [{ text: "a", thinking: true }, "off", null, true],
  [{ text: "a", thinking: true }, "titles", "a", false],
])(
  "the footer of a thinking session for %j with reasoning %s",
  (streaming, zodaThinkingDisplay, streamingText, showTypingIndicator) => {
    const state = getAgentTranscriptFooterState({
      session: { thinking: true },
      settings: { zodaThinkingDisplay },
      streaming,
    });
    expect(state).toMatchObject({ streamingText, showTypingIndicator });
  },
);
