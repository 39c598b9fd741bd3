/** The rules that decide where a page's navigation goes: into the title bar or into the row below it. */

import {
  type SharedShellPresentation,
  useSharedShellPresentation,
} from "@zanvo/zoda/ui/pageLayout/shellHost/sharedShellHost";

export function sharedShellHasTopNavigation(
  presentation: SharedShellPresentation | null,
  sidebarHostsSections: boolean,
): boolean {
  return Boolean(presentation?.navigation || (presentation?.tabs?.length && !sidebarHostsSections));
}

export function sharedShellTabsOnSecondRow(
  presentation: SharedShellPresentation | null,
  sidebarHostsSections: boolean,
): boolean {
  return (
    Boolean(presentation?.breadcrumb) &&
    !presentation?.hidePageHeader &&
    sharedShellHasTopNavigation(presentation, sidebarHostsSections)
  );
}

export interface PresentationProps {
  /** Defaults to the published presentation; null renders nothing. */
  readonly presentation?: SharedShellPresentation | null;
}

export function usePresentationOrPublished({
  presentation,
}: PresentationProps): SharedShellPresentation | null {
  const published = useSharedShellPresentation();
  return presentation === undefined ? published : presentation;
}
