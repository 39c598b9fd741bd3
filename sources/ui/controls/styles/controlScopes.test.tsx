/*
 * Renders scope components around a probe that calls the scope hooks, then compares the names of
 * those that return true. One test puts single scopes around the probe; the next nests them inside
 * a phone page and a form scope, to show what an inner scope replaces and what it leaves alone.
 * Role mapping is checked separately, without rendering.
 */
import { renderHook } from "@testing-library/react";
import type { ReactElement, ReactNode } from "react";
import { expect, test } from "vitest";
import { platformAccessibilityRole } from "../accessibilityRoles";
import {
  FormButtonScope,
  HeaderActionScope,
  NoticeActionScope,
  PageContentScope,
  PhonePageScope,
  RaisedSurfaceScope,
  SettingRowControlScope,
  UnifiedLookScope,
  useFormButtonScope,
  useHeaderActionScope,
  useNoticeAction,
  usePageContent,
  usePhonePage,
  usePhonePageBar,
  useRaisedSurface,
  useSettingRowControl,
  useUnifiedLook,
} from "./controlScopes";

/**
 * `scopesIn` reports names in the order of these keys, so expected lists must follow it: `form`,
 * then `content`, then `phone`. The fixed order also keeps the hook calls the same on each render.
 */
const hooks = {
  form: useFormButtonScope,
  header: useHeaderActionScope,
  raised: useRaisedSurface,
  notice: useNoticeAction,
  unified: useUnifiedLook,
  content: usePageContent,
  phone: usePhonePage,
  barred: usePhonePageBar,
  setting: useSettingRowControl,
};

/** The scopes that are active inside this wrapper. */
function scopesIn(wrapper: (props: { children: ReactNode }) => ReactElement): string[] {
  const { result } = renderHook(
    () => Object.entries(hooks).flatMap(([name, useScope]) => (useScope() ? [name] : [])),
    { wrapper },
  );
  return result.current;
}

test("each scope reaches its own controls", () => {
  expect(scopesIn(({ children }) => <>{children}</>)).toEqual([]);
  expect(scopesIn(FormButtonScope)).toEqual(["form"]);
  expect(scopesIn(HeaderActionScope)).toEqual(["header"]);
  expect(scopesIn(RaisedSurfaceScope)).toEqual(["raised"]);
  expect(scopesIn(NoticeActionScope)).toEqual(["notice"]);
  expect(scopesIn(UnifiedLookScope)).toEqual(["unified"]);
  expect(scopesIn(PageContentScope)).toEqual(["content"]);
  expect(scopesIn(SettingRowControlScope)).toEqual(["setting"]);
});

test("an inner scope can end an outer one, and the end of a page's content ends the phone page", () => {
  const page = (inner: (children: ReactNode) => ReactElement, barred = true) =>
    scopesIn(({ children }) => (
      <PhonePageScope enabled barred={barred}>
        <FormButtonScope>{inner(children)}</FormButtonScope>
      </PhonePageScope>
    ));
  // A barred phone page answers to two hooks, because both read one context: `phone` asks for any
  // value but null, `barred` for that one value.
  expect(page((children) => <>{children}</>)).toEqual(["form", "phone", "barred"]);
  expect(page((children) => <>{children}</>, false)).toEqual(["form", "phone"]);
  expect(page((children) => <FormButtonScope enabled={false}>{children}</FormButtonScope>)).toEqual(
    ["phone", "barred"],
  );
  expect(page((children) => <PageContentScope>{children}</PageContentScope>)).toEqual([
    "form",
    "content",
    "phone",
    "barred",
  ]);
  // Ending the page content sets the phone page context to null, so `phone` and `barred` go
  // together. The form scope has a context of its own and stays.
  expect(
    page((children) => <PageContentScope enabled={false}>{children}</PageContentScope>),
  ).toEqual(["form"]);
  // `enabled` outranks `barred`: the value is null whatever the bar says.
  expect(
    page((children) => (
      <PhonePageScope enabled={false} barred>
        {children}
      </PhonePageScope>
    )),
  ).toEqual(["form"]);
});

test("a role is mapped to one that each platform accepts", () => {
  const roles = ["button", "Button", "menuitemradio", "menuitemcheckbox", "dialog", ""];
  expect(roles.map((role) => platformAccessibilityRole(role))).toEqual([
    "button",
    undefined,
    "radio",
    "checkbox",
    undefined,
    undefined,
  ]);
  // Naming the web lets `dialog` through, which the call without a platform maps to undefined. An
  // empty role gives undefined both ways.
  expect(["dialog", ""].map((role) => platformAccessibilityRole(role, "web"))).toEqual([
    "dialog",
    undefined,
  ]);
});
