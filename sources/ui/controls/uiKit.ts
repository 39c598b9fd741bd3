/**
 * The one door to the controls, for every folder above `ui`. Modules inside `ui` take them from where they
 * are made. Style sheets come from `themedStyles` and its neighbours, the searchable menu from
 * `dropdownControls`.
 */
import { loadControlFont } from "./text/controlFont";

export {
  ChoiceCard,
  KeyValueRow,
  OptionRow,
  RichPickerRow,
  StatusIndicator,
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
export { Dialog } from "../overlays/standardModal";
export { Breadcrumb, useBreadcrumbTitleStyle } from "../pageLayout/headings/breadcrumb";
export { EmptyLine } from "../pageLayout/headings/emptyLine";
export { GroupLabel } from "../pageLayout/headings/groupLabel";
export { TextAction } from "../pageLayout/headings/textAction";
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
export {
  NavChildRows,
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

// Nobody waits for it: until it is there, labels keep the ordinary font.
loadControlFont();
