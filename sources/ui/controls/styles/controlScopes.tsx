import { createContext, type ReactElement, type ReactNode, useContext } from "react";

/**
 * A region restyles the controls inside it by wrapping them in a scope, which each control reads
 * from context. Outside a scope, its hook returns false.
 */
interface ScopeProps {
  readonly children?: ReactNode;
}

interface SwitchableScopeProps extends ScopeProps {
  /** False ends the scope for a part of an enclosing region. */
  readonly enabled?: boolean;
}

/** The vertical inset of a row that sits directly in page content. */
export const PAGE_ROW_PADDING = 9;

const FormButtons = createContext(false);
const HeaderActions = createContext(false);
const RaisedSurface = createContext(false);
const NoticeAction = createContext(false);
const UnifiedLook = createContext(false);
const PageContent = createContext(false);
const PhonePage = createContext<"barred" | "bare" | null>(null);
const SettingRowControl = createContext(false);

/** Form colours and sizes for buttons, fields and choices. */
export function FormButtonScope({ enabled = true, children }: SwitchableScopeProps): ReactElement {
  return <FormButtons value={enabled}>{children}</FormButtons>;
}

/** Compact buttons in a page's header. */
export function HeaderActionScope({ children }: ScopeProps): ReactElement {
  return <HeaderActions value={true}>{children}</HeaderActions>;
}

/** Fields on a raised surface take the fill of inputs. */
export function RaisedSurfaceScope({ children }: ScopeProps): ReactElement {
  return <RaisedSurface value={true}>{children}</RaisedSurface>;
}

/** Small secondary buttons inside a notice. */
export function NoticeActionScope({ children }: ScopeProps): ReactElement {
  return <NoticeAction value={true}>{children}</NoticeAction>;
}

/** The denser look with stroke icons. */
export function UnifiedLookScope({ enabled = true, children }: SwitchableScopeProps): ReactElement {
  return <UnifiedLook value={enabled}>{children}</UnifiedLook>;
}

/** Roomier rows directly in a page. Disabling it also ends the phone page scope. */
export function PageContentScope({ enabled = true, children }: SwitchableScopeProps): ReactElement {
  const phonePage = useContext(PhonePage);
  return (
    <PageContent value={enabled}>
      <PhonePage value={enabled ? phonePage : null}>{children}</PhonePage>
    </PageContent>
  );
}

/** A page narrow enough for a phone; a barred one shows its title in the page bar. */
export function PhonePageScope({
  enabled,
  barred,
  children,
}: ScopeProps & { readonly enabled: boolean; readonly barred: boolean }): ReactElement {
  const bar = barred ? "barred" : "bare";
  return <PhonePage value={enabled ? bar : null}>{children}</PhonePage>;
}

/** The control of a setting row, which already renders its label. */
export function SettingRowControlScope({ children }: ScopeProps): ReactElement {
  return <SettingRowControl value={true}>{children}</SettingRowControl>;
}

export const useFormButtonScope = (): boolean => useContext(FormButtons);
export const useHeaderActionScope = (): boolean => useContext(HeaderActions);
export const useRaisedSurface = (): boolean => useContext(RaisedSurface);
export const useNoticeAction = (): boolean => useContext(NoticeAction);
export const useUnifiedLook = (): boolean => useContext(UnifiedLook);
export const usePageContent = (): boolean => useContext(PageContent);
export const usePhonePage = (): boolean => useContext(PhonePage) !== null;
export const usePhonePageBar = (): boolean => useContext(PhonePage) === "barred";
export const useSettingRowControl = (): boolean => useContext(SettingRowControl);
