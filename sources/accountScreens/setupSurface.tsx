/**
 * The page layout around an account setup step. Steps only render their props and report user
 * actions; the parent holds the values, makes the requests and renders errors below the step.
 */
import { useAppVersionLabel } from "@zanvo/zoda/appVersion/appVersion";
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { AppBrandMark, useAppBrand } from "@zanvo/zoda/desktop/brandMark";
import { productMarks } from "@zanvo/zoda/desktop/productMarks";
import { AboveKeyboard } from "@zanvo/zoda/platform/keyboard";
import { FormButtonScope } from "@zanvo/zoda/ui/controls/uiKit";
import { ZanvoIcon } from "@zanvo/zoda/ui/icons/productIcon";
import { useWindowInsets } from "@zanvo/zoda/ui/overlays/windowInsets";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import {
  createContext,
  type ReactElement,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { ScrollView, type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import { StepHeading } from "./stepHeading";

const COLUMN_WIDTH = { default: 488, entry: 430, wide: 552, narrow: 375 } as const;
const FOOTER_HEIGHT = 64;

/** Scrolls the page to its end. */
const ShowEnd = createContext<() => void>(() => undefined);

export interface ApplicationLabel {
  /** The footer shows the current app brand's name by default. */
  readonly applicationName?: string;
  readonly applicationVersion?: string;
}

export interface AuthV3SetupSurfaceProps extends ApplicationLabel {
  readonly variant?: keyof typeof COLUMN_WIDTH;
  /** Names the step on a page that shows several in turn. Each begins at the top. */
  readonly step?: string;
  readonly children?: ReactNode;
}

export function AuthV3SetupSurface({
  variant = "default",
  step,
  children,
  ...application
}: AuthV3SetupSurfaceProps): ReactElement {
  const { background } = useZodaTheme();
  const { top, bottom } = useWindowInsets();
  const scroll = useRef<ScrollView>(null);
  const showEnd = useCallback(() => scroll.current?.scrollToEnd(), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the step is the trigger
  useLayoutEffect(() => scroll.current?.scrollTo({ y: 0, animated: false }), [step]);
  return (
    <View style={[styles.stage, { backgroundColor: background }]}>
      <AboveKeyboard>
        <ScrollView
          ref={scroll}
          keyboardShouldPersistTaps="handled"
          contentContainerStyle={[
            styles.content,
            { paddingTop: Math.max(96, top + 24), paddingBottom: Math.max(95, bottom + 60) },
          ]}
        >
          <View
            style={[
              styles.column,
              { maxWidth: COLUMN_WIDTH[variant] },
              variant === "entry" && styles.centred,
            ]}
          >
            <ShowEnd value={showEnd}>
              <FormButtonScope>{children}</FormButtonScope>
            </ShowEnd>
          </View>
        </ScrollView>
      </AboveKeyboard>
      <SurfaceFooter {...application} />
    </View>
  );
}

function SurfaceFooter({ applicationName, applicationVersion }: ApplicationLabel): ReactElement {
  const brand = useAppBrand();
  const { background, textSubtle, muted } = useZodaTheme();
  const { bottom } = useWindowInsets();
  const [desktopServerUrl] = useState(readConfiguredStandaloneServerUrl);
  const version = useAppVersionLabel({ version: applicationVersion, desktopServerUrl });
  return (
    <View style={[styles.footer, { backgroundColor: background, paddingBottom: bottom }]}>
      <Text style={[styles.footerText, { color: textSubtle }]}>
        {"Zanvo "}
        <Text style={{ color: muted }}>{applicationName ?? productMarks[brand].name}</Text>
      </Text>
      <Text style={[styles.footerText, { color: muted }]}>{version}</Text>
    </View>
  );
}

export interface SetupErrorProps {
  readonly message: string | null | undefined;
  /** The trace of failed unlock attempts, carried as a data attribute for diagnostics. */
  readonly trace?: string | null;
  /** Actions that help the user recover from the error. */
  readonly children?: ReactNode;
}

/**
 * The error text below a step. Scrolls itself into view, because on a long page it would appear off
 * screen.
 */
export function SetupError({ message, trace, children }: SetupErrorProps): ReactElement | null {
  const { danger } = useZodaTheme();
  const showEnd = useContext(ShowEnd);
  if (!message) return null;
  return (
    <View style={styles.error} onLayout={showEnd}>
      <Text
        role="alert"
        testID="authv3-error"
        style={[styles.errorText, { color: danger }]}
        {...(trace && { dataSet: { unlockFailure: trace } })}
      >
        {message}
      </Text>
      {children}
    </View>
  );
}

export interface AuthPageHeaderProps {
  readonly title: string;
  readonly subtitle?: string;
  /** The page's position in a multi-step flow. */
  readonly step?: { readonly index: number; readonly total: number };
  /** Shown instead of the product mark. */
  readonly icon?: string;
}

export function AuthPageHeader({ title, subtitle, step, icon }: AuthPageHeaderProps): ReactElement {
  const { accent, muted } = useZodaTheme();
  return (
    <View style={styles.header}>
      {icon ? <ZanvoIcon name={icon} size={30} color={accent} /> : <AccountBrandMark size={40} />}
      <StepHeading title={title} />
      {subtitle ? (
        <Text style={[styles.subtitle, { color: muted }]}>
          {step ? `Step ${step.index} of ${step.total} · ${subtitle}` : subtitle}
        </Text>
      ) : null}
    </View>
  );
}

export interface AccountBrandMarkProps {
  readonly size: number;
  readonly style?: StyleProp<ViewStyle>;
}

/** The mark of the product in which the account is set up. */
export function AccountBrandMark({ size, style }: AccountBrandMarkProps): ReactElement {
  return (
    <View style={style}>
      <AppBrandMark app={useAppBrand()} size={size} />
    </View>
  );
}

const styles = StyleSheet.create({
  stage: { flex: 1 },
  content: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    paddingHorizontal: SPACING["4xl"],
  },
  column: { width: "100%" },
  centred: { alignItems: "center" },
  footer: {
    position: "absolute",
    left: 0,
    right: 0,
    bottom: 0,
    height: FOOTER_HEIGHT,
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    paddingHorizontal: SPACING["4xl"],
    pointerEvents: "none",
  },
  footerText: Typography.text(FONT_SIZES.sm),
  error: { alignItems: "center", marginTop: SPACING.xl },
  errorText: { ...Typography.text(FONT_SIZES.body), lineHeight: 20, textAlign: "center" },
  header: { alignItems: "center", gap: SPACING.md, marginBottom: SPACING["4xl"] },
  subtitle: {
    ...Typography.text(FONT_SIZES.base),
    lineHeight: 22,
    textAlign: "center",
    maxWidth: 420,
  },
});
