/** Notices, empty states and loading states. */
import { lookUp } from "@zanvo/zoda/lib/records";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useState,
} from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ACTION_BUTTON } from "../buttons/actionButtonStyles";
import { ControlButton, type ControlButtonVariant } from "../buttons/buttons";
import { ControlCard } from "../lists/cards";
import { listKeys } from "../lists/listKeys";
import { NoticeActionScope, UnifiedLookScope, useUnifiedLook } from "../styles/controlScopes";
import { ControlIcon, ControlText } from "../text/controlText";
import { badgeColors } from "./badges";
import { LOADING_REVEAL_MS } from "./heldLoading";
import { PaintedSpinner } from "./statusMarks";

/**
 * Each tone's colours come from the badge palette, so notices and badges of one kind match. The
 * names differ in one place: the tone "warning" uses the badge "warn". The keys also define
 * `NoticeTone`, so a new entry extends the public type.
 */
const NOTICE_TONES = {
  info: { badge: "info", icon: "info" },
  neutral: { badge: "neutral", icon: "info" },
  success: { badge: "success", icon: "info" },
  warning: { badge: "warn", icon: "warning" },
  danger: { badge: "danger", icon: "alert-circle" },
} as const;

export type NoticeTone = keyof typeof NOTICE_TONES;

export interface ControlNoticeProps {
  readonly title: string;
  /** Continues the title in the same paragraph. */
  readonly detail?: string;
  readonly tone?: NoticeTone;
  readonly icon?: string;
  /** One or more buttons. */
  readonly action?: ReactNode;
  /** Overrides the tone's background colour. */
  readonly surface?: string;
  /** Pass false if the notice is already inside a live region. */
  readonly live?: boolean;
  readonly testID?: string;
}

/**
 * Title and detail are nested in one text element, so they wrap as a single paragraph. Buttons go
 * below it in their own scope. Colours come from the tone unless `surface` replaces the
 * background; the icon keeps the tone's colour even then.
 */
export function ControlNotice({
  title,
  detail,
  tone = "info",
  icon,
  action,
  surface,
  live = true,
  testID,
}: ControlNoticeProps): ReactElement {
  const palette = useZodaTheme();
  const unified = useUnifiedLook();
  // A tone outside the table falls back to the info look.
  const look = lookUp(NOTICE_TONES, tone) ?? NOTICE_TONES.info;
  const colors = badgeColors(look.badge, palette);
  // The leading space separates the detail from the title inside the shared paragraph. A missing
  // or empty detail stays falsy and renders nothing.
  const runOnDetail = detail && ` ${detail}`;
  return (
    <View
      testID={testID}
      aria-live={live ? "polite" : undefined}
      style={[
        styles.notice,
        { borderRadius: unified ? 8 : RADIUS.xs, backgroundColor: surface ?? colors.bg },
      ]}
    >
      <ControlIcon name={icon ?? look.icon} color={colors.fg} />
      <View style={styles.noticeText}>
        <ControlText size={FONT_SIZES.body} style={styles.noticeParagraph}>
          <ControlText controlLabel size={FONT_SIZES.body} color={palette.text}>
            {title}
          </ControlText>
          {runOnDetail ? (
            <ControlText
              size={FONT_SIZES.body}
              color={unified || surface ? palette.muted : palette.textSecondary}
            >
              {runOnDetail}
            </ControlText>
          ) : null}
        </ControlText>
        {action ? (
          <NoticeActionScope>
            <View style={styles.noticeActions}>{action}</View>
          </NoticeActionScope>
        ) : null}
      </View>
    </View>
  );
}

/** The height available to a page's empty or loading state. */
export const EmptyStateViewport = createContext<number | undefined>(undefined);
export const EmptyStateViewportProvider = EmptyStateViewport.Provider;

/**
 * Gives page-filling states half of the available height, but at least 240. An explicit height
 * wins over the context: 1000 gives 500, while 400 would give 200 and is raised to 240.
 */
function useViewMinHeight(availableHeight?: number): number {
  const viewport = useContext(EmptyStateViewport);
  return Math.max(240, (availableHeight ?? viewport ?? 0) / 2);
}

interface EmptyStatePreset {
  readonly icon: string;
  readonly color: "muted" | "danger";
  readonly actionVariant: ControlButtonVariant;
}

/**
 * The defaults behind each preset. `icon`, `viewIcon`, `tone` and `actionVariant` on the component
 * override them one by one. The keys define which presets callers may name.
 */
const EMPTY_STATE_PRESETS = {
  empty: { icon: "inbox", color: "muted", actionVariant: "primary" },
  error: { icon: "circle-alert", color: "danger", actionVariant: "secondary" },
  offline: { icon: "wifi-off", color: "muted", actionVariant: "secondary" },
  noAccess: { icon: "shield", color: "muted", actionVariant: "primary" },
} as const satisfies Record<string, EmptyStatePreset>;

export interface EmptyStateAction {
  readonly label: string;
  readonly onPress: () => void;
  readonly disabled?: boolean;
  readonly testID?: string;
}

export interface ControlEmptyStateProps {
  /** Fills the page in the unified look, with the preset's icon and button variant. */
  readonly preset?: keyof typeof EMPTY_STATE_PRESETS;
  readonly title?: string;
  readonly detail?: string;
  readonly icon?: string;
  /**
   * Used when `icon` is absent, ahead of the preset's icon. It does not depend on `view`.
   */
  readonly viewIcon?: string;
  /**
   * Defaults to 28 in a page with the unified look and to 22 elsewhere.
   */
  readonly iconSize?: number;
  /** The icon's colour. */
  readonly tone?: string;
  readonly iconTestID?: string;
  /** The main button renders only if both this and `onAction` are given. */
  readonly actionLabel?: string;
  readonly onAction?: () => void;
  /**
   * Affects the main button only; without it the preset decides.
   */
  readonly actionVariant?: ControlButtonVariant;
  readonly actionDisabled?: boolean;
  /** Why the main button is disabled. */
  readonly actionDisabledHint?: string;
  /**
   * The first is a secondary button and the rest are ghost buttons, whatever the main button looks
   * like. They appear even if there is no main button.
   */
  readonly secondaryActions?: readonly EmptyStateAction[];
  /** Fills a page. */
  readonly view?: boolean;
  /**
   * Takes precedence over `EmptyStateViewport`. It matters only together with `view` or a preset.
   */
  readonly availableHeight?: number;
  readonly card?: boolean;
  /**
   * Pads the content with or without `card`. In a unified page, the fixed vertical padding of 56
   * replaces its vertical part.
   */
  readonly cardPadding?: number;
  readonly style?: StyleProp<ViewStyle>;
  readonly testID?: string;
  readonly accessibilityLabel?: string;
}

export function ControlEmptyState(props: ControlEmptyStateProps): ReactElement {
  // Must be read here, outside the scope opened below. Inside that scope the look is already
  // unified, and the body could no longer tell what the surrounding page uses.
  const onPage = useUnifiedLook();
  if (!props.preset) return <EmptyStateBody {...props} onPage={onPage} />;
  // `view` follows the spread, so a preset fills the page even if the caller passes
  // `view={false}`.
  return (
    <UnifiedLookScope>
      <EmptyStateBody {...props} view onPage={onPage} />
    </UnifiedLookScope>
  );
}

function EmptyStateBody({
  onPage,
  view = false,
  secondaryActions = [],
  ...props
}: ControlEmptyStateProps & {
  /** Whether the surrounding page uses the unified look. */
  readonly onPage: boolean;
}): ReactElement {
  const palette = useZodaTheme();
  // The look in force for this state, which a preset turns on. `onPage` is the look around it; the
  // two differ for a preset on an ordinary page.
  const unified = useUnifiedLook();
  const minHeight = useViewMinHeight(props.availableHeight);
  // Without a preset, or with an unlisted name, the "empty" entry supplies the icon, colour and
  // button variant.
  const preset: EmptyStatePreset =
    lookUp(EMPTY_STATE_PRESETS, props.preset ?? "") ?? EMPTY_STATE_PRESETS.empty;
  // Only a page-filling state outside the unified look gets large buttons. Testing `unified`
  // instead of `onPage` would make the buttons of every preset small.
  const buttonSize = view && !onPage ? "lg" : "sm";
  // A hint passed for an enabled button is dropped here, which keeps it out of both the button's
  // accessibility hint and the visible line below.
  const disabledHint = props.actionDisabled ? props.actionDisabledHint : undefined;
  const actionKeys = listKeys(secondaryActions.map(({ testID, label }) => testID ?? label));

  const block = (
    <View
      testID={props.testID}
      aria-label={props.accessibilityLabel}
      style={[
        styles.empty,
        { padding: props.cardPadding ?? SPACING["4xl"] },
        view && { width: "100%", minHeight },
        view && unified && { paddingVertical: 56 },
        props.style,
      ]}
    >
      <View testID={props.iconTestID} aria-hidden>
        <ControlIcon
          name={props.icon ?? props.viewIcon ?? preset.icon}
          size={props.iconSize ?? (view && unified ? 28 : 22)}
          color={props.tone ?? palette[preset.color]}
        />
      </View>
      {view ? (
        <Text role="heading" aria-level={2} style={[styles.emptyHeading, { color: palette.text }]}>
          {props.title}
        </Text>
      ) : (
        <ControlText size={FONT_SIZES.body} color={palette.text} style={styles.centredText}>
          {props.title}
        </ControlText>
      )}
      {props.detail ? (
        <ControlText
          size={ACTION_BUTTON.fontSize}
          color={palette.muted}
          style={[styles.centredText, unified && { width: "100%", maxWidth: 420 }]}
        >
          {props.detail}
        </ControlText>
      ) : null}
      <View style={styles.emptyActions}>
        {props.actionLabel && props.onAction ? (
          <ControlButton
            label={props.actionLabel}
            variant={props.actionVariant ?? preset.actionVariant}
            size={buttonSize}
            disabled={props.actionDisabled}
            accessibilityHint={disabledHint}
            onPress={props.onAction}
          />
        ) : null}
        {secondaryActions.map((action, index) => (
          <ControlButton
            key={actionKeys[index]}
            {...action}
            variant={index === 0 ? "secondary" : "ghost"}
            size={buttonSize}
          />
        ))}
      </View>
      {disabledHint ? (
        <ControlText size={FONT_SIZES.xs} color={palette.muted} style={styles.centredText}>
          {disabledHint}
        </ControlText>
      ) : null}
    </View>
  );
  // The block brings its own padding, so the card adds none. The test id and `style` stay on the
  // block, inside the card.
  return props.card ? <ControlCard padding={0}>{block}</ControlCard> : block;
}

export interface ControlLoadingStateProps {
  /** False hides the state and stops its timers. */
  readonly active?: boolean;
  /**
   * Missing or empty, it becomes "Loading". In the skeleton variants a non-empty label also adds a
   * visible text row above the lines.
   */
  readonly label?: string;
  /** A spinner, or skeleton lines where the content will appear. */
  readonly variant?: "spinner" | "lines" | "table";
  /** How many lines, up to 12. */
  readonly count?: number;
  /** Fills a page. */
  readonly view?: boolean;
  /** If given, loading that times out shows an error with a Retry button. */
  readonly onRetry?: () => void;
  /**
   * The error texts and `timeoutMs` matter only when `onRetry` is given.
   */
  readonly errorTitle?: string;
  readonly errorDetail?: string;
  /**
   * Zero or less shows the indicator on the first render.
   */
  readonly revealAfterMs?: number;
  /**
   * Counted from the start of the attempt, not from the reveal: with 8000 and a reveal after 300,
   * the label is visible for 7700 ms before the slow message replaces it.
   */
  readonly slowAfterMs?: number;
  readonly timeoutMs?: number;
  readonly testID?: string;
}

export function ControlLoadingState({
  active = true,
  ...loading
}: ControlLoadingStateProps): ReactElement | null {
  // A separate component, so that unmounting it resets its timers.
  return active ? <ActiveLoadingState {...loading} /> : null;
}

/**
 * Two independent hooks decide what is shown: `useLoadingPhase` tells how the current attempt
 * stands and `useRevealed` whether the delay is over. The error is checked first, then the delay,
 * and only then is the indicator drawn. A timeout shorter than the reveal delay therefore still
 * shows its error.
 */
function ActiveLoadingState({
  label,
  variant = "spinner",
  count = 3,
  view = false,
  onRetry,
  errorTitle = "Could not load",
  errorDetail,
  revealAfterMs = LOADING_REVEAL_MS,
  slowAfterMs = 8000,
  timeoutMs = 30_000,
  testID,
}: Omit<ControlLoadingStateProps, "active">): ReactElement | null {
  const palette = useZodaTheme();
  const minHeight = useViewMinHeight();
  const revealed = useRevealed(revealAfterMs);
  // Passes only whether a handler exists, not the handler, so a new function on each render does
  // not restart the timers. Adding or removing `onRetry` does restart them.
  const [phase, restart] = useLoadingPhase(slowAfterMs, onRetry ? timeoutMs : null);

  if (phase === "error") {
    return (
      <ControlEmptyState
        title={errorTitle}
        detail={errorDetail}
        actionLabel="Retry"
        onAction={() => {
          // The new attempt is queued before the caller's handler runs, so the timers restart even
          // if that handler throws.
          restart();
          onRetry?.();
        }}
        testID={testID}
      />
    );
  }
  // Reserve the page's height until the indicator appears.
  if (!revealed) return view ? <View testID={testID} style={{ minHeight }} /> : null;

  // The slow message replaces the caller's label, both on screen and as the accessible name. `||`
  // rather than `??` lets an empty label fall back too, so the progress bar keeps a name.
  const text = phase === "slow" ? "Taking longer than usual" : label || "Loading";
  const hasSpinner = variant === "spinner";
  const lines = hasSpinner ? 0 : Math.min(count, SKELETON_MOST_LINES);
  return (
    <View
      testID={testID}
      role="progressbar"
      aria-label={text}
      aria-busy
      aria-live="polite"
      style={[styles.loading, view && [styles.loadingView, { minHeight }]]}
    >
      {(hasSpinner || Boolean(label)) && (
        <View style={styles.loadingLabel}>
          {hasSpinner && <PaintedSpinner size="small" color={palette.muted} />}
          <ControlText
            size={FONT_SIZES.sm}
            color={palette.muted}
            style={{ flexShrink: 1, minWidth: 0 }}
          >
            {text}
          </ControlText>
        </View>
      )}
      {Array.from({ length: Math.max(0, lines) }, (_, line) => (
        <View
          // biome-ignore lint/suspicious/noArrayIndexKey: skeleton lines are positional
          key={line}
          aria-hidden
          style={[
            styles.skeletonLine,
            {
              width: SKELETON_WIDTHS[line % SKELETON_WIDTHS.length],
              backgroundColor: palette.surface1,
            },
          ]}
        />
      ))}
    </View>
  );
}

const SKELETON_WIDTHS = ["60%", "85%", "40%"] as const;
const SKELETON_MOST_LINES = 12;

/**
 * Turns true once the delay has passed and then stays true across retries, since it depends on the
 * delay alone.
 */
function useRevealed(delay: number): boolean {
  // Starting from the delay avoids a blank first render when there is nothing to wait for.
  const [revealed, setRevealed] = useState(delay <= 0);
  useEffect(() => {
    // Hides the indicator again if the delay changes while mounted, so that the new delay is
    // waited out in full.
    setRevealed(delay <= 0);
    if (delay <= 0) return;
    const timer = setTimeout(() => setRevealed(true), delay);
    return () => clearTimeout(timer);
  }, [delay]);
  return revealed;
}

type LoadingPhase = "loading" | "slow" | "error";

/** Returns the current attempt's phase and a function that starts the next attempt. */
function useLoadingPhase(slowAfter: number, errorAfter: number | null): [LoadingPhase, () => void] {
  const [phase, setPhase] = useState<LoadingPhase>("loading");
  // The number itself is never shown or read by the effect; changing it is what makes the effect
  // run again.
  const [attempt, setAttempt] = useState(1);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt restarts the timers
  useEffect(() => {
    // Clears the error or slow phase of the previous attempt. On the first run the phase is
    // already "loading", so nothing changes.
    setPhase("loading");
    // The two timers are independent, so the slow one may fire last. Looking at the current phase
    // keeps an error in place: with a slow mark of 2000 and a timeout of 1000, the error from 1000
    // survives.
    const slow = setTimeout(
      () => setPhase((current) => (current === "error" ? current : "slow")),
      slowAfter,
    );
    const timeout =
      errorAfter === null ? undefined : setTimeout(() => setPhase("error"), errorAfter);
    // Runs before each restart as well as on unmount, so a timer from an old attempt cannot change
    // the phase of a new one.
    return () => {
      clearTimeout(slow);
      // Without a timeout this is undefined, which `clearTimeout` accepts and ignores.
      clearTimeout(timeout);
    };
  }, [slowAfter, errorAfter, attempt]);

  // The function is a new one on each render, so it does not suit a dependency list. The update
  // works from the current count, so calls in quick succession each count.
  return [phase, () => setAttempt((current) => current + 1)];
}

/**
 * Values that depend on props, context or the palette, such as minimum heights and backgrounds,
 * are added inline by the components; only fixed ones belong here.
 */
const styles = StyleSheet.create({
  notice: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.m,
    paddingVertical: SPACING.m,
    paddingHorizontal: SPACING.md,
  },
  // With `flex: 1`, the text would collapse to zero width on a phone in a content-sized notice.
  noticeText: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: SPACING.xxs },
  noticeParagraph: { lineHeight: FONT_SIZES.body * 1.45 },
  noticeActions: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    gap: SPACING.sm,
    marginTop: SPACING.s,
  },
  empty: { alignItems: "center", justifyContent: "center", gap: SPACING.sm },
  emptyHeading: { ...Typography.text(15, "semiBold"), maxWidth: "100%", textAlign: "center" },
  centredText: { textAlign: "center" },
  emptyActions: {
    flexDirection: "row",
    flexWrap: "wrap",
    justifyContent: "center",
    gap: SPACING.sm,
  },
  loading: { gap: SPACING.sm },
  loadingView: { alignItems: "center", justifyContent: "center" },
  loadingLabel: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    maxWidth: "100%",
  },
  skeletonLine: { height: 10, borderRadius: RADIUS.mark },
});
