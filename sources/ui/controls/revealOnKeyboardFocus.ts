import { pageWindow } from "@zanvo/zoda/platform/browser/page";

/**
 * Makes an `onFocus` handler for a control inside a scrolling area. A browser scrolls to a focused
 * control only when it is hidden completely.
 */
export function revealOnKeyboardFocus(placement: ScrollIntoViewOptions) {
  return ({ target }: { readonly target: unknown }): void => {
    const page = pageWindow();
    if (page && target instanceof page.Element && target.matches(":focus-visible")) {
      target.scrollIntoView(placement);
    }
  };
}
