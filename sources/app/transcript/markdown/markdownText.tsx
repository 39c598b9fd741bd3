/** Renders the spans of agent text. The text is hostile input: only web links can be followed. */
import {
  type MarkdownSpan,
  type MarkdownSpans,
  useAgentUiTheme,
  useCodeStyle,
} from "@zanvo/zoda/agentChat";
import { splitAtCode } from "@zanvo/zoda/agentChat/markdown/inlineCode";
import { createLog } from "@zanvo/zoda/lib/log";
import { LINE_NUMBERS } from "@zanvo/zoda/lib/text";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { byDensity } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { createContext, type ReactElement, type ReactNode, useContext } from "react";
import { StyleSheet, Text, type TextProps } from "react-native";
import { shortFolder, splitPath } from "../calls/filePaths";
import { withItalicMarks } from "./italicMarks";
import { byPosition, inParts } from "./nodeParts";

const log = createLog("transcript");

/** In a request, the reader has to see everything: a wide table wraps, and italic text keeps its asterisks. */
export const InRequest = createContext(false);

/** Body text in the transcript's size and colour. */
export function BodyText({ style, ...text }: TextProps): ReactElement {
  const { colors, typography } = useAgentUiTheme();
  return (
    <Text
      selectable
      {...text}
      style={[typography.body, styles.body, { color: colors.text }, style]}
    />
  );
}

export function MarkdownText({
  spans,
  ...text
}: TextProps & { readonly spans: MarkdownSpans }): ReactElement {
  const isInRequest = useContext(InRequest);
  return (
    <BodyText {...text}>
      {inParts(isInRequest ? withItalicMarks(spans) : spans, renderSpan)}
    </BodyText>
  );
}

/** Most spans are plain text, which needs no component of its own. */
function renderSpan(span: MarkdownSpan): ReactNode {
  const [style] = span.styles;
  if (style === "zoda") return <InlineCode text={span.text} />;
  const content = withInnerCode(span.text);
  const target = shownTarget(span);
  const address = webAddress(span.url);
  if (address) {
    return (
      <Link address={address} style={style && styles[style]}>
        {content}
        {target}
      </Link>
    );
  }
  if (!style && !target) return content;
  return (
    <Text style={style && styles[style]}>
      {content}
      {target}
    </Text>
  );
}

/** What a link shows behind its text, since the text does not say where it leads. */
export function shownTarget({ text, url }: MarkdownSpan): string {
  if (url === null) return "";
  const address = webAddress(url);
  const target = address ? claimsOtherHost(text, address) && address : missingTarget(text, url);
  return target ? ` (${target})` : "";
}

/** Emphasized text and the label of a link contain their code with its backticks. */
function withInnerCode(text: string): ReactNode {
  if (!text.includes("`")) return text;
  return byPosition(splitAtCode(text), (piece, index) =>
    index % 2 === 0 ? piece : <InlineCode text={piece} />,
  );
}

function Link({
  address,
  style,
  children,
}: Pick<TextProps, "style" | "children"> & { readonly address: string }): ReactElement {
  const { colors } = useAgentUiTheme();
  return (
    <Text
      role="link"
      {...linkProps(address)}
      style={[style, styles.link, { color: colors.accent }]}
    >
      {children}
    </Text>
  );
}

function InlineCode({ text }: { readonly text: string }): ReactElement {
  const { colors } = useAgentUiTheme();
  return (
    <Text style={[useCodeStyle(), styles.code, { backgroundColor: colors.surfaceSelected }]}>
      {spellOutHidden(text)}
    </Text>
  );
}

function webAddress(url: string | null): string | null {
  const address = url?.trim() ?? "";
  return /^https?:\/\/\S+$/i.test(address) ? address : null;
}

/** Whether a link's text is an address itself, but on another host than the link's. */
function claimsOtherHost(text: string, address: string): boolean {
  // Marks for code or emphasis can stand before it, and "https://" can be missing: "git.example/login".
  const [, scheme, host = "", slash] =
    /^[\s\p{P}]*(https?:\/\/)?([^\s/?#`*]+)(\/?)/iu.exec(text) ?? [];
  const isAddress = scheme || (slash && host.includes("."));
  const [, linkedHost = ""] = /^https?:\/\/([^/?#]+)/i.exec(address) ?? [];
  return Boolean(isAddress) && host.toLowerCase() !== linkedHost.toLowerCase();
}

/** What the text of a link that cannot be followed leaves out: a file's folders, or the whole target. */
function missingTarget(text: string, url: string): string {
  const path = url.replace(/^(?:mailto:|\.\/)/, "").replace(LINE_NUMBERS, "");
  const { name, folders } = splitPath(path);
  // The name of a section says nothing: "#setup".
  if (!text.includes(name.replace(/#.*/, ""))) return url;
  return splitPath(text).folders.length > 0 ? "" : shortFolder(folders).join();
}

/** A browser gets a real anchor, which the keyboard can reach and whose address shows on hover. */
function linkProps(address: string): object {
  if (!isNativeBuild)
    return { href: address, hrefAttrs: { target: "_blank", rel: "noopener noreferrer" } };
  return {
    onPress: () =>
      openExternalLink(address).catch((error) => log.warn("A link could not be opened.", error)),
  };
}

const styles = StyleSheet.create({
  body: { fontSize: byDensity(14, 15), lineHeight: byDensity(22, 23) },
  bold: { fontWeight: "700" },
  italic: { fontStyle: "italic" },
  code: {
    fontSize: byDensity(12.5, 13.5),
    paddingHorizontal: 4,
    paddingVertical: 1,
    borderRadius: 4,
  },
  link: { textDecorationLine: "underline" },
});
