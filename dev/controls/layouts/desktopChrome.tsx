/*
 * Assembles the desktop window's outer parts from sample data: title bar, tab rows, surface header
 * and sidebar. The tab samples keep the active tab in Held and pass it down inside a presentation
 * object, and a tab change comes back through that same object. Other buttons call the shared
 * press function, so the window controls shown here do not act on a window.
 */
import { SharedShellContextualHeader } from "@zanvo/zoda/shell/header/sharedShellContextualHeader";
import {
  SharedShellTabStrip,
  SharedShellTabsRow,
} from "@zanvo/zoda/shell/header/sharedShellTabStrip";
import { DesktopTitleBar } from "@zanvo/zoda/shell/titleBar/desktopTitleBar";
import {
  TitleBarButton,
  TitleBarControl,
  WindowStateGlyph,
  ZanvoTrayMark,
} from "@zanvo/zoda/shell/titleBar/titleBarControls";
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Breadcrumb, Button, ControlGlyph, GroupLabel } from "@zanvo/zoda/ui/controls/uiKit";
import type { SharedShellPresentation } from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";
import { SharedSidebarFrame } from "@zanvo/zoda/ui/pageLayout/shellHost/sharedSidebarFrame";
import { SharedSidebarHeader } from "@zanvo/zoda/ui/pageLayout/shellHost/sharedSidebarHeader";
import {
  SharedSurfaceHeader,
  SharedSurfaceSubtitle,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedSurfaceHeader";
import { SHELL_STRIP_WIDTH } from "@zanvo/zoda/ui/pageLayout/shellHost/shellAlignment";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, Held, press } from "../family";
import { PAGE_WIDTH, Stage, sampleRows } from "../stage";

/**
 * The id equals the label, which is why the Held wrappers below can start with a plain name such
 * as "Runs". A renamed tab needs the same change there.
 */
const tabs = ["Overview", "Runs", "Versions", "Settings"].map((label) => ({ id: label, label }));
const tools = <TitleBarControl label="Search" icon="search" onPress={press} />;

/**
 * Draws the title bar and the tabs row beneath it as a pair, because both read the presentation.
 * The argument adds to or replaces the defaults, as the breadcrumb sample does.
 */
function pageChrome(presentation: Partial<SharedShellPresentation>): ReactElement {
  return (
    <Held initial="Runs">
      {(activeTab, onTabChange) => {
        // One object serves the header in the title bar and the row below, so the two cannot
        // disagree about the active tab. It is rebuilt on each render to carry the current value.
        const shown = { title: "Flow", tabs, activeTab, onTabChange, ...presentation };
        return (
          <View>
            <DesktopTitleBar
              webChrome
              showBrand={false}
              appTools={tools}
              appNavigation={<SharedShellContextualHeader presentation={shown} />}
            />
            <SharedShellTabsRow presentation={shown} />
          </View>
        );
      }}
    </Held>
  );
}

/**
 * Adds three tabs to the shared four. The seven are then placed in a box at most 320 wide, to show
 * what the strip does when room runs out. The selection is held separately from the other tab
 * samples.
 */
const crowdedTabs = (
  <Held initial="Overview">
    {(activeTab, onTabChange) => (
      <SharedShellTabStrip
        presentation={{
          title: "Project",
          tabs: [...tabs, ...["Members", "Budget", "Archive"].map((id) => ({ id, label: id }))],
          activeTab,
          onTabChange,
        }}
      />
    )}
  </Held>
);

/**
 * The same glyph component draws both window states, chosen by its restore flag. The sidebar sits
 * in a Stage of fixed height, and its strip takes the shared width constant so that it matches the
 * shell.
 */
export const desktopChrome: ControlFamily = {
  title: "Desktop chrome",
  width: PAGE_WIDTH,
  states: {
    "Brand and window controls": (
      <DesktopTitleBar
        webChrome
        topRowItems={
          <>
            <TitleBarButton label="Minimize" icon="minus" onPress={press} />
            <TitleBarButton label="Maximize" onPress={press}>
              <WindowStateGlyph restore={false} />
            </TitleBarButton>
            <TitleBarButton label="Restore down" onPress={press}>
              <WindowStateGlyph restore />
            </TitleBarButton>
            <TitleBarButton label="Close" icon="x" onPress={press} />
          </>
        }
      />
    ),
    "Tabs in the title bar": pageChrome({}),
    "Tabs under a breadcrumb": pageChrome({
      breadcrumb: <Breadcrumb crumbs={[{ label: "All", onPress: press }, { label: "CI" }]} />,
    }),
    "More tabs than fit": (
      <View testID="crowded-tabs" style={{ maxWidth: 320 }}>
        {crowdedTabs}
      </View>
    ),
    "Surface header": (
      <SharedSurfaceHeader
        title="Machines"
        icon={<ControlGlyph name="server" size={28} />}
        controls={<Button label="Add" size="sm" onPress={press} />}
      >
        <SharedSurfaceSubtitle>The hosts that run agent work.</SharedSurfaceSubtitle>
      </SharedSurfaceHeader>
    ),
    Sidebar: (
      <Stage height={320}>
        <SharedSidebarFrame
          contextVisible
          contextWidth={230}
          strip={
            <View style={{ width: SHELL_STRIP_WIDTH, alignItems: "center", paddingTop: 16 }}>
              <ZanvoTrayMark size={18} />
            </View>
          }
          header={<SharedSidebarHeader identity={<ControlText>Checkout</ControlText>} />}
          listHeader={<GroupLabel label="Sessions" />}
          v2={{ fixedBlockMinHeight: 0, bottomRow: sampleRows("River Stone") }}
        >
          <View style={{ padding: 4 }}>{sampleRows("Retry fix", "Release notes")}</View>
        </SharedSidebarFrame>
      </Stage>
    ),
  },
};
