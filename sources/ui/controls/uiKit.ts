/**
 * The public interface of the controls, for every folder above `ui`; modules inside `ui` import
 * them directly. Style sheets come from `themedStyles` and its neighbours, and the searchable menu
 * from `dropdownControls`.
 */
import { loadControlFont } from "./text/controlFont";

export {
  ChoiceCard,
  KeyValueRow,
  OptionRow,
  RichPickerRow,
  TableCellText,
} from "../forms/formRows";
export {
  FormBody,
  FormCloseButton,
  FormControl,
  FormDescription,
  FormFooter,
  FormHeader,
  FormPanel,
  FormSurface,
} from "../forms/formSurface";
export { StatusIndicator } from "../forms/statusIndicator";
export { Dialog } from "../overlays/standardModal";
export { ActivityEvent } from "../pageLayout/activity/activityEvent";
export { RightNow } from "../pageLayout/activity/rightNow";
export { COMMAND_PALETTE_WIDTH, CommandPalette } from "../pageLayout/dialogs/commandPalette";
export { ReviewDialog } from "../pageLayout/dialogs/reviewDialog";
export { WizardDialog, WizardProgress } from "../pageLayout/dialogs/wizardDialog";
export { CONTEXT_MENU_WIDTH, ContextMenu } from "../pageLayout/floating/contextMenu";
export { POPOVER_CARD_WIDTH, PopoverCard } from "../pageLayout/floating/popoverCard";
export { DockSplit } from "../pageLayout/frame/dockSplit";
export { PageAside } from "../pageLayout/frame/pageAside";
export { PAGE_FRAME_ASIDE_BREAKPOINT, PageFrame } from "../pageLayout/frame/pageFrame";
export { PAGE_FRAME_ASIDE_WIDTH } from "../pageLayout/frame/pageFrameAside";
export { PAGE_FRAME_WIDTHS } from "../pageLayout/frame/pageFrameColumn";
export { Breadcrumb, useBreadcrumbTitleStyle } from "../pageLayout/headings/breadcrumb";
export { CollapsibleSection } from "../pageLayout/headings/collapsibleSection";
export { EmptyLine } from "../pageLayout/headings/emptyLine";
export { GroupLabel } from "../pageLayout/headings/groupLabel";
export { PageHead, PageTitle } from "../pageLayout/headings/pageHead";
export { TextAction } from "../pageLayout/headings/textAction";
export { DetailsBlock, DetailsColumn } from "../pageLayout/layouts/detailsColumn";
export { FilterBar } from "../pageLayout/layouts/filterBar";
export {
  INBOX_LIST_WIDTH,
  INBOX_READING_WIDTH,
  InboxLayout,
  InboxRow,
} from "../pageLayout/layouts/inboxLayout";
export {
  KNOWLEDGE_ARTICLE_WIDTH,
  KNOWLEDGE_SIDE_WIDTH,
  KNOWLEDGE_TREE_WIDTH,
  KnowledgeLayout,
} from "../pageLayout/layouts/knowledgeLayout";
export { ListDetail } from "../pageLayout/layouts/listDetail";
export { Sheet } from "../pageLayout/layouts/sheet";
export { CALENDAR_HOUR_HEIGHT, CalendarGrid } from "../pageLayout/schedule/calendarGrid";
export { calendarHours, calendarLanes } from "../pageLayout/schedule/calendarLayout";
export { TimesheetGrid } from "../pageLayout/schedule/timesheetGrid";
export {
  ControlButton as Button,
  ControlIconButton as IconButton,
  RoundIconButton,
} from "./buttons/buttons";
export { ControlChip as Chip, Pill } from "./buttons/chips";
export { HoverReveal, useHoverRevealState, usePointerCanHover } from "./buttons/hoverReveal";
export {
  HoverSelectionSurface,
  IconWell,
  PriorityActions,
  TextLink,
} from "./buttons/priorityActions";
export { GRAPH_AND_DETAILS_BREAKPOINT, GraphAndDetails, TrendChart } from "./charts/trendChart";
export { AgentAvatar, UserAvatar } from "./feedback/avatars";
export { ControlBadge as Badge, CountBadge } from "./feedback/badges";
export { useHeldLoading } from "./feedback/heldLoading";
export {
  CompactRowWarning,
  InfoHint,
  Note,
  PersistentNotice,
  PersistentNoticeBody,
  PersistentNoticeIcon,
  PersistentNoticeMore,
  SettingsNotice,
} from "./feedback/inlineNotes";
export {
  ControlEmptyState as EmptyState,
  ControlLoadingState as LoadingState,
  ControlNotice as Notice,
  EmptyStateViewportProvider,
} from "./feedback/notices";
export { PercentRing, ProgressBar, StatusMark } from "./feedback/statusMarks";
export { Toast } from "./feedback/toast";
export { ChoiceGroup, ControlChoiceGroup as Segmented } from "./fields/choiceGroups";
export { Checkbox, CheckMark, ControlToggle as Toggle, Radio, RadioMark } from "./fields/choices";
export {
  SettingRow,
  SettingsGroup,
  SettingsNavItem,
  SettingsSection,
  SettingsVisualScope,
  useSettingsVisualScope,
} from "./fields/settingsLayout";
export { ControlTabs as Tabs } from "./fields/tabs";
export {
  ControlField as Field,
  ControlInlineInput as InlineInput,
  ControlSearchInput as SearchInput,
  ControlSearchInput as SettingsSearchInput,
  useFieldColors,
} from "./fields/textFields";
export { Interactive } from "./interactive";
export {
  CARD_GRID_GAP,
  CARD_GRID_MIN_COLUMN,
  CardGrid,
  CardStatusLine,
  cardGridColumns,
  IdentityMark,
  MediaRow,
  PanelFooter,
  RowMarkerSlot,
  RUN_BAR_SLOTS,
  RunBars,
} from "./lists/cardGrid";
export { CardDescription, CardTitle, ControlCard as Card, NeedsYouCard } from "./lists/cards";
export { ListRow, MenuItem } from "./lists/indicatedRows";
export { KeyValueList, StatRow, StatTile, TextBlock } from "./lists/keyValueList";
export { ListCard, ListToolbar } from "./lists/listCard";
export { NavChildRows } from "./lists/navChildRows";
export {
  NavigationAttention,
  NavigationDisclosure,
  NavigationInitials,
  NavigationRowMetadata,
  NavigationSectionLabel,
  NavigationTarget,
} from "./lists/navigationRows";
export { ControlMenu as Menu, MenuDivider, MenuLabel, MenuTrigger } from "./menus/controlMenus";
export {
  FormButtonScope,
  HeaderActionScope,
  RaisedSurfaceScope,
  UnifiedLookScope,
  useUnifiedLook,
} from "./styles/controlScopes";
export { KitShadowScope, ModalFooterToneScope } from "./styles/kitScopes";
export { DataTable } from "./table/dataTable";
export { TableChevron, TableTimeCell, TableTitleCell } from "./table/tableCells";
export { ControlIcon as ControlGlyph } from "./text/controlText";
export {
  DisplaySection,
  DisplayText,
  MetricLegendRow,
  MetricValue,
  MiniBarChart,
  RankedMetricRow,
  StackedBar,
} from "./text/displayText";
export { KitIcon } from "./text/kitIcon";
export { SectionHeading } from "./text/sectionHeading";

// Not awaited: labels use the default font until it has loaded.
loadControlFont();
