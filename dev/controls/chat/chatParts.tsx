/*
 * Shows the separate pieces of a chat message, from the message frame to the typing indicator,
 * without a transcript or a chat runtime around them. The states are finished elements with
 * literal props, built once when the module loads. A page passes the family to FamilySection,
 * which puts the state's name above its elements. Because the family sets a width, the elements of
 * a state are stacked in a column and not placed side by side.
 */
import {
  AgentInlineToolFrame,
  AgentJumpToLatestPill,
  AgentMessageBody,
  AgentMessageFrame,
  AgentMessageLabelChip,
  AgentProviderEmblem,
  AgentReasoningChild,
  AgentReasoningDisclosure,
  AgentReasoningText,
  AgentReasoningToolList,
  AgentStreamingBubble,
  AgentSystemNotice,
  AgentTimelineDivider,
  AgentToolDisclosure,
  TypingIndicator,
} from "@zanvo/zoda/agentChat";
import { BodyText } from "@zanvo/zoda/app/transcript/markdown/markdownText";
import { Text, View } from "react-native";
import { type ControlFamily, press } from "../family";

/**
 * Used by both the Frame and the Busy state. An element is only a description, so mounting it
 * twice gives two independent emblems.
 */
const emblem = <AgentProviderEmblem label="Sample" accentColor="#3B82C4" />;

/**
 * The frame's timestamp is worked out at module load: 3 * 3,600,000 ms puts it three hours before
 * that moment, and it does not move while the page stays open. The role passed through a spread
 * object reaches the frame as an ordinary prop.
 */
export const chatParts: ControlFamily = {
  title: "Chat message parts",
  width: 380,
  states: {
    Frame: (
      <>
        <AgentMessageFrame
          {...{ role: "worker" }}
          name="Coder 1"
          avatar={emblem}
          titleAccessory={
            <AgentMessageLabelChip>
              <Text>Round 2/5</Text>
            </AgentMessageLabelChip>
          }
          timestamp={Date.now() - 3 * 3_600_000}
          footerTokens={45_600}
          footerMetadata="sample-large"
        >
          <AgentMessageBody variant="bubble">
            <BodyText>
              <Text>The tests pass.</Text>
            </BodyText>
          </AgentMessageBody>
        </AgentMessageFrame>
        <AgentInlineToolFrame>
          <AgentToolDisclosure title="An inline tool call" />
        </AgentInlineToolFrame>
      </>
    ),
    Reasoning: (
      <AgentReasoningDisclosure title="Reasoning" initiallyExpanded>
        <AgentReasoningText>
          <Text>The delay is probably fixed.</Text>
        </AgentReasoningText>
        <AgentReasoningToolList>
          <AgentReasoningChild>
            <AgentToolDisclosure title="Read retry.ts" />
          </AgentReasoningChild>
        </AgentReasoningToolList>
      </AgentReasoningDisclosure>
    ),
    Timeline: (
      <>
        <AgentSystemNotice>
          <Text>The session was resumed.</Text>
        </AgentSystemNotice>
        <AgentTimelineDivider
          segments={[{ text: "Forked from " }, { text: "Retry delays", strong: true }]}
        />
      </>
    ),
    Busy: (
      <>
        <TypingIndicator
          avatar={emblem}
          name="Coder 1"
          model="sample-large"
          activity="is editing"
        />
        <AgentStreamingBubble
          text="Streaming so far"
          renderContent={(text) => <BodyText>{text}</BodyText>}
        />
        <View style={{ height: 40 }}>
          <AgentJumpToLatestPill onPress={press} />
        </View>
      </>
    ),
  },
};
