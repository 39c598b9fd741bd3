/*
 * Splits its width between a central article and two optional surroundings, each of which either
 * gets its own scrolling column or is folded into the article's scroll view. The tree and side
 * boxes are each built once per render and then placed in one of two spots according to the
 * measured width. Until the layout has been measured, the window's width makes that choice. The
 * columns lie in a row, so each one scrolls on its own.
 */
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { PageContentScope, UnifiedLookScope } from "../../controls/styles/controlScopes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { boxStyles } from "../boxStyles";
import { useLayoutWidth } from "../measuredWidth";

export const KNOWLEDGE_TREE_WIDTH = 260;
export const KNOWLEDGE_ARTICLE_WIDTH = 680;
export const KNOWLEDGE_SIDE_WIDTH = 330;
/**
 * Compared with the layout's full width, not the article's. At exactly 1060 the two outer columns
 * take 260 + 330 and leave 470 for the article with its padding.
 */
export const KNOWLEDGE_SIDE_BREAKPOINT = 1060;
/**
 * Must stay below the side breakpoint, so that a folded tree implies a folded side. At 700 the
 * article's column gets 700 - 260 = 440.
 */
export const KNOWLEDGE_TREE_BREAKPOINT = 700;

export interface KnowledgeLayoutProps {
  readonly tree?: ReactNode;
  readonly article?: ReactNode;
  readonly side?: ReactNode;
  readonly treeLabel?: string;
  readonly sideLabel?: string;
  readonly testID?: string;
}

/** A page tree, an article and facts about it. As it narrows, the side and then the tree join the article's column. */
export function KnowledgeLayout({
  tree,
  article,
  side,
  treeLabel = "Pages",
  sideLabel = "This page",
  testID = "knowledge-layout",
}: KnowledgeLayoutProps): ReactElement {
  const { background, line } = useZodaTheme();
  const { width, measured } = useLayoutWidth();
  const isTreeInline = width < KNOWLEDGE_TREE_BREAKPOINT;
  const isSideInline = width < KNOWLEDGE_SIDE_BREAKPOINT;
  // Built even without a tree, unlike the side box. Crossing a breakpoint gives the box a
  // different parent, so React mounts its content afresh and local state inside it is lost.
  const treeBox = (
    <View testID={`${testID}-tree`} aria-label={treeLabel} style={styles.tree}>
      {tree}
    </View>
  );
  const sideBox = side ? (
    <View testID={`${testID}-side`} aria-label={sideLabel} style={styles.side}>
      {side}
    </View>
  ) : null;
  return (
    <UnifiedLookScope>
      <View
        {...measured}
        testID={testID}
        style={[boxStyles.fill, styles.root, { backgroundColor: background }]}
      >
        {!isTreeInline && (
          <ScrollView
            style={[styles.treeColumn, { borderRightColor: line }]}
            contentContainerStyle={styles.treeContent}
          >
            {treeBox}
          </ScrollView>
        )}
        <ScrollView
          testID={`${testID}-article`}
          style={boxStyles.fill}
          contentContainerStyle={[
            styles.articleContent,
            { paddingHorizontal: isTreeInline ? 16 : 36 },
          ]}
        >
          <View style={styles.article}>
            {isTreeInline && treeBox}
            <PageContentScope>{article}</PageContentScope>
            {isSideInline && sideBox}
          </View>
        </ScrollView>
        {!isSideInline && sideBox && (
          <ScrollView style={styles.sideColumn} contentContainerStyle={styles.sideContent}>
            {sideBox}
          </ScrollView>
        )}
      </View>
    </UnifiedLookScope>
  );
}

const styles = StyleSheet.create({
  root: { flexDirection: "row" },
  tree: { gap: 6 },
  treeColumn: { width: KNOWLEDGE_TREE_WIDTH, flexGrow: 0, flexShrink: 0, borderRightWidth: 1 },
  treeContent: { paddingTop: 14, paddingHorizontal: 10, paddingBottom: 24 },
  articleContent: { paddingTop: 34, paddingBottom: 56 },
  article: { width: "100%", maxWidth: KNOWLEDGE_ARTICLE_WIDTH, alignSelf: "center", gap: 14 },
  side: { gap: 14 },
  sideColumn: { width: KNOWLEDGE_SIDE_WIDTH, flexGrow: 0, flexShrink: 0 },
  sideContent: { paddingVertical: 16, paddingRight: 16 },
});
