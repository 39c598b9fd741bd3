/** The attachments waiting to be sent, and those that failed to upload. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { revealOnKeyboardFocus } from "@zanvo/zoda/ui/controls/revealOnKeyboardFocus";
import type { ReactElement } from "react";
import { Image, ScrollView, StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";
import { ComposerButton, useComposerText } from "../composerPrimitives";
import type {
  AgentInputAttachment,
  AgentInputAttachmentFailure,
  ComposerAttachmentProps,
} from "../composerTypes";
import { rowStyles } from "./rowStyles";

/**
 * Puts attachments and failed uploads into one scrolling tray. The tray hands its whole props to
 * each card and row, which pick the callbacks they need and leave out the controls whose callback
 * is missing. For a card, describeAttachment first settles the picture, label and press action,
 * and the card then only draws that result. This pattern has to match the whole content type in
 * either letter case: "image/PNG" counts as an image, while "image/svg+xml" does not and gives a
 * chip unless there is a preview.
 */
const IMAGE_TYPE = /^image\/(?:png|jpeg|gif|webp|avif|bmp|heic|heif)$/i;

export interface AttachmentTrayProps extends ComposerAttachmentProps {
  /**
   * Used for an image when the host has no image handler or the attachment is not actionable. It
   * gets the same address that the card chose for its picture.
   */
  readonly onPreviewImage: (uri: string) => void;
}

/**
 * Cards are keyed by url and failures by id, so each must be unique within its list.
 */
export function AttachmentTray(props: AttachmentTrayProps): ReactElement | null {
  const { attachments = [], attachmentFailures: failures = [] } = props;
  // A fifth of the window's height, up to 120: a height of 500 gives 100, and 800 gives 160, which
  // is cut to 120. The hook has to stay above the early return so that it runs on every render.
  const maxHeight = clamp(Math.floor(useWindowSize().height / 5), 0, 120);
  if (attachments.length === 0 && failures.length === 0) return null;
  return (
    <ScrollView
      id="agent-composer-attachment-tray"
      testID="agent-composer-attachment-tray"
      role="group"
      aria-label="Attachments"
      showsVerticalScrollIndicator
      nestedScrollEnabled
      keyboardShouldPersistTaps="always"
      keyboardDismissMode="none"
      style={[styles.tray, { maxHeight }]}
    >
      {attachments.length > 0 && (
        <View style={[rowStyles.inset, rowStyles.wrapping]}>
          {attachments.map((attachment, index) => (
            <AttachmentCard
              key={attachment.url}
              tray={props}
              attachment={attachment}
              index={index}
            />
          ))}
        </View>
      )}
      {failures.length > 0 && (
        <View style={rowStyles.inset}>
          {failures.map((failure) => (
            <FailureRow key={failure.id} tray={props} failure={failure} />
          ))}
        </View>
      )}
    </ScrollView>
  );
}

interface AttachmentCardProps {
  readonly tray: AttachmentTrayProps;
  readonly attachment: AgentInputAttachment;
  /**
   * Position in the attachments list. Removal passes nothing else to the host, so the tray must
   * keep the host's order.
   */
  readonly index: number;
}

/** What a card shows and what pressing it does. */
function describeAttachment({ tray, attachment, index }: AttachmentCardProps) {
  const { url, previewUrl, contentType = "", agentUrl, filename } = attachment;
  // Without a callback each attachment is actionable. One that is not loses the host's handlers:
  // an image can still be previewed, but a chip can no longer be pressed.
  const actionable = tray.isAttachmentActionable?.(attachment, index) ?? true;
  // An inline image serves as its own preview: a url that starts with "data:image/" is used
  // directly when previewUrl is missing.
  const preview = previewUrl ?? (url.startsWith("data:image/") ? url : undefined);

  // A preview is enough to make an image card, whatever the content type says.
  if (preview !== undefined || IMAGE_TYPE.test(contentType)) {
    // With no preview the agent's address comes before the attachment's own url.
    const uri = preview ?? agentUrl ?? url;
    const openInHost = actionable ? tray.onImageAttachmentPress : undefined;
    // The icon replaces the picture only when the host opens the image itself, there is no preview
    // and the host supplies an icon renderer. Otherwise the picture is loaded from uri.
    return {
      image: { uri, showsIcon: openInHost && preview === undefined && tray.renderAttachmentIcon },
      role: "button" as const,
      label: `Preview ${filename}`,
      press: () => (openInHost ? openInHost(attachment, index) : tray.onPreviewImage(uri)),
    };
  }
  const open = actionable ? tray.onAttachmentPress : undefined;
  // With no press action there is no role either, and the card takes itself out of the tab order.
  if (!open) return { label: filename };
  return { role: "link" as const, label: `Open ${filename}`, press: () => open(attachment, index) };
}

/** An image card is taller than the tray. */
const revealInTray = revealOnKeyboardFocus({ block: "nearest" });

/**
 * The remove button sits beside the pressable, not inside it, so the two stay separate targets.
 * The host's gesture props are spread first, so the card's own role, label, press and focus
 * handlers win over any of the same name.
 */
function AttachmentCard(props: AttachmentCardProps): ReactElement {
  const { tray, attachment, index } = props;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  // A plain chip has no image, and one that cannot be opened has no role or press either. Those
  // fields come out undefined, and a missing image selects the chip layout.
  const { image, role, label, press } = describeAttachment(props);
  const icon = () => tray.renderAttachmentIcon?.(attachment);
  return (
    <View
      style={[image ? styles.imageCard : styles.chip, { backgroundColor: colors.surfaceSelected }]}
    >
      <ControlPressable
        {...tray.attachmentGestureProps?.(attachment, index)}
        role={role}
        aria-label={label}
        tabIndex={press ? 0 : -1}
        onPress={press}
        onFocus={revealInTray}
        style={image ? styles.imageTarget : [rowStyles.line, rowStyles.shrinking, styles.target]}
      >
        {image ? (
          <View style={styles.square}>
            {image.showsIcon ? (
              icon()
            ) : (
              <Image
                source={{ uri: image.uri }}
                resizeMode="cover"
                style={StyleSheet.absoluteFill}
              />
            )}
          </View>
        ) : (
          icon()
        )}
        <Text
          numberOfLines={1}
          style={image ? [text.label, styles.imageName] : [text.primary, styles.chipName]}
        >
          {attachment.filename}
        </Text>
      </ControlPressable>
      {tray.onRemoveAttachment && (
        <ComposerButton
          label={`Remove ${attachment.filename}`}
          hitSlop={6}
          onPress={() => tray.onRemoveAttachment?.(index)}
          onFocus={revealInTray}
          style={image ? styles.removeDisc : styles.remove}
        >
          <Text style={[text.secondary, image ? styles.removeDiscGlyph : rowStyles.regular]}>
            x
          </Text>
        </ComposerButton>
      )}
    </View>
  );
}

/**
 * The group's label joins name and message, for example "a.png: Too large", so the reason can be
 * read out in full even where the visible text is cut to two lines.
 */
function FailureRow(props: { tray: AttachmentTrayProps; failure: AgentInputAttachmentFailure }) {
  // A retryable failure still gets no Retry button unless the host also passes a retry handler.
  const { id, filename, message, retryable } = props.failure;
  // Both handlers take the failure's id, unlike attachment removal, which goes by index.
  const { onRetryAttachmentFailure: retry, onDismissAttachmentFailure: dismiss } = props.tray;
  const { colors } = useAgentUiTheme();
  const text = useComposerText();
  return (
    <View
      role="group"
      aria-label={`${filename}: ${message}`}
      style={[
        styles.failure,
        { borderColor: colors.danger, backgroundColor: colors.surfaceSelected },
      ]}
    >
      <View style={styles.failureTexts}>
        <Text numberOfLines={1} style={[text.primary, rowStyles.regular]}>
          {filename}
        </Text>
        <Text numberOfLines={2} style={[text.danger, rowStyles.small]}>
          {message}
        </Text>
      </View>
      {retryable && retry && (
        <ComposerButton
          label={`Retry ${filename}`}
          hitSlop={6}
          onPress={() => retry(id)}
          style={styles.target}
        >
          <Text style={[text.accent, rowStyles.regular]}>Retry</Text>
        </ComposerButton>
      )}
      {dismiss && (
        <ComposerButton
          label={`Dismiss ${filename} error`}
          hitSlop={8}
          onPress={() => dismiss(id)}
          style={styles.remove}
        >
          <Text style={[text.secondary, rowStyles.regular]}>x</Text>
        </ComposerButton>
      )}
    </View>
  );
}

/**
 * Spread into the chip and failure styles below. "as const" keeps "row" and "center" as literal
 * types, which the style types require after the spread.
 */
const line = { flexDirection: "row", alignItems: "center", borderRadius: 6 } as const;
/**
 * The image card's width is the square plus its padding on both sides: 132 + 2 × 8 = 148. Change
 * these together, or the picture no longer fills the card.
 */
const styles = StyleSheet.create({
  tray: { flexGrow: 0 },
  imageCard: { width: 148, minHeight: 154, borderRadius: 10, padding: 8 },
  imageTarget: { gap: 4, outlineOffset: -2 },
  square: {
    width: 132,
    height: 132,
    borderRadius: 7,
    overflow: "hidden",
    alignItems: "center",
    justifyContent: "center",
  },
  imageName: { fontSize: 11, textAlign: "center" },
  chip: { ...line, maxWidth: 200, minHeight: 28, gap: 4, paddingHorizontal: 8 },
  chipName: { fontSize: 13, flexShrink: 1 },
  target: { minHeight: 32, outlineOffset: -2 },
  remove: { width: 20, height: 24, outlineOffset: -2 },
  removeDisc: {
    position: "absolute",
    top: 4,
    right: 4,
    width: 25,
    height: 25,
    borderRadius: 13,
    backgroundColor: "#f04444",
    outlineOffset: -2,
  },
  removeDiscGlyph: { fontSize: 16, lineHeight: 20, fontWeight: "700", color: "#000000" },
  failure: { ...line, gap: 10, borderWidth: 1, paddingHorizontal: 8, paddingVertical: 5 },
  failureTexts: { flex: 1 },
});
