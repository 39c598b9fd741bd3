/**
 * The one door to the controls, for every folder above `ui`. Modules inside `ui` take them from where they
 * are made. Style sheets come from `themedStyles` and its neighbours, the searchable menu from
 * `dropdownControls`.
 */
import { loadControlFont } from "./controlFont";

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
export { AgentAvatar, UserAvatar } from "./avatars";
export { ControlBadge as Badge, CountBadge } from "./badges";
export {
  ControlButton as Button,
  ControlIconButton as IconButton,
  RoundIconButton,
} from "./buttons";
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
} from "./cardGrid";
export { CardDescription, CardTitle, ControlCard as Card, NeedsYouCard } from "./cards";
export { ControlChip as Chip, Pill } from "./chips";
export { ChoiceGroup, ControlChoiceGroup as Segmented } from "./choiceGroups";
export { Checkbox, CheckMark, ControlToggle as Toggle, Radio, RadioMark } from "./choices";
export { ControlMenu as Menu, MenuDivider, MenuLabel, MenuTrigger } from "./controlMenus";
export {
  FormButtonScope,
  HeaderActionScope,
  RaisedSurfaceScope,
  UnifiedLookScope,
  useUnifiedLook,
} from "./controlScopes";
export { ControlIcon as ControlGlyph } from "./controlText";
export { DataTable } from "./dataTable";
export {
  DisplaySection,
  DisplayText,
  MetricLegendRow,
  MetricValue,
  MiniBarChart,
  RankedMetricRow,
  StackedBar,
} from "./displayText";
export { useHeldLoading } from "./heldLoading";
export { HoverReveal, useHoverRevealState, usePointerCanHover } from "./hoverReveal";
export { ListRow, MenuItem } from "./indicatedRows";
export {
  CompactRowWarning,
  InfoHint,
  Note,
  PersistentNotice,
  PersistentNoticeBody,
  PersistentNoticeIcon,
  PersistentNoticeMore,
  SettingsNotice,
} from "./inlineNotes";
export { Interactive } from "./interactive";
export { KeyValueList, StatRow, StatTile, TextBlock } from "./keyValueList";
export { KitIcon } from "./kitIcon";
export { KitShadowScope, ModalFooterToneScope } from "./kitScopes";
export { ListCard, ListToolbar } from "./listCard";
export {
  NavChildRows,
  NavigationAttention,
  NavigationDisclosure,
  NavigationInitials,
  NavigationRowMetadata,
  NavigationSectionLabel,
  NavigationTarget,
} from "./navigationRows";
export {
  ControlEmptyState as EmptyState,
  ControlLoadingState as LoadingState,
  ControlNotice as Notice,
  EmptyStateViewportProvider,
} from "./notices";
export { HoverSelectionSurface, IconWell, PriorityActions, TextLink } from "./priorityActions";
export {
  SettingRow,
  SettingsGroup,
  SettingsNavItem,
  SettingsSection,
  SettingsVisualScope,
  useSettingsVisualScope,
} from "./settingsLayout";
export { PercentRing, ProgressBar, StatusMark } from "./statusMarks";
export { TableChevron, TableTimeCell, TableTitleCell } from "./tableCells";
export { ControlTabs as Tabs } from "./tabs";
export {
  ControlField as Field,
  ControlInlineInput as InlineInput,
  ControlSearchInput as SearchInput,
  ControlSearchInput as SettingsSearchInput,
  useFieldColors,
} from "./textFields";
export { Toast } from "./toast";
export { GRAPH_AND_DETAILS_BREAKPOINT, GraphAndDetails, TrendChart } from "./trendChart";

// Nobody waits for it: until it is there, labels keep the ordinary font.
loadControlFont();
