import {
  createContext,
  type ReactElement,
  type ReactNode,
  useCallback,
  useMemo,
  useState,
} from "react";
import { StyleSheet, View } from "react-native";
import { PageContentScope, RaisedSurfaceScope } from "../../controls/styles/controlScopes";

export interface PageAsideSheet {
  readonly title: string;
  readonly onClose: () => void;
}

export interface PageAsideRegistration {
  readonly id: string;
  readonly label: string;
  /** Null when the aside has no phone sheet. */
  readonly sheetTitle: string | null;
  readonly close: () => void;
}

export interface PageAsideHandle {
  /** The slot's view while it is on screen. */
  readonly node: View | null;
  show(registration: PageAsideRegistration): void;
  hide(id: string): void;
}

/** The label and the sheet are those of the last registration. */
export interface PageAsideHost {
  readonly host: PageAsideHandle;
  readonly label: string | undefined;
  readonly sheet: PageAsideSheet | null;
  readonly slot: ReactElement | undefined;
}

export const PageAsideProvider = createContext<PageAsideHandle | null>(null).Provider;

/** Keeps the asides that have been registered with a page frame. */
export function usePageAsideHost(): PageAsideHost {
  const [registrations, setRegistrations] = useState<readonly PageAsideRegistration[]>([]);
  const [node, setNode] = useState<View | null>(null);
  const show = useCallback((shown: PageAsideRegistration) => {
    setRegistrations((current) =>
      current.some(({ id }) => id === shown.id)
        ? current.map((entry) => (entry.id === shown.id ? shown : entry))
        : [...current, shown],
    );
  }, []);
  const hide = useCallback(
    (hiddenId: string) =>
      setRegistrations((current) => current.filter(({ id }) => id !== hiddenId)),
    [],
  );
  const host = useMemo(() => ({ node, show, hide }), [node, show, hide]);
  const last = registrations.at(-1);
  return {
    host,
    label: last?.label,
    sheet:
      last && last.sheetTitle !== null ? { title: last.sheetTitle, onClose: last.close } : null,
    slot: last && <View ref={setNode} style={styles.aside} />,
  };
}

export interface PageAsideProps {
  readonly label?: string;
  readonly sheet?: PageAsideSheet;
  readonly children?: ReactNode;
}

/** Side content declared inside a page. Without portals it renders in place and registers nothing. */
export function PageAside({ children }: PageAsideProps): ReactElement {
  return (
    <View style={styles.aside}>
      <RaisedSurfaceScope>
        <PageContentScope enabled={false}>{children}</PageContentScope>
      </RaisedSurfaceScope>
    </View>
  );
}

const styles = StyleSheet.create({
  aside: { flexGrow: 1, flexShrink: 1, minWidth: 0, minHeight: 0, gap: 14 },
});
