/*
 * Shows the marks of the built-in provider families in several renderings, plus what appears for
 * an id without artwork. The family ids are read from the catalogue, so a family added there turns
 * up in each mapped state without a change here. The last state wraps the kit's own avatar and
 * line mark in the branding component, which lets them be compared with the direct marks.
 */
import { LlmProviderBranding } from "@zanvo/zoda/providers/catalog/branding/providerBranding";
import {
  LlmProviderCutoutMark,
  LlmProviderMark,
} from "@zanvo/zoda/providers/catalog/branding/providerMarks";
import { BUILTIN_PROVIDER_FAMILIES } from "@zanvo/zoda/providers/catalog/builtinFamilies";
import { ProviderLineMark } from "@zanvo/zoda/ui/controls/feedback/avatars";
import { AgentAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import type { ControlFamily } from "../family";

/**
 * These ids also serve as React keys. One state appends "unknown" to them, so no family may use
 * that id, or two avatars would share a key.
 */
const FAMILY_IDS = BUILTIN_PROVIDER_FAMILIES.map(({ id }) => id);

export const providerMarks: ControlFamily = {
  title: "Provider marks",
  states: {
    "In colour": FAMILY_IDS.map((id) => <LlmProviderMark key={id} providerId={id} size={32} />),
    Monochrome: FAMILY_IDS.map((id) => (
      <LlmProviderMark key={id} providerId={id} appearance="monochrome" />
    )),
    "Cut out of a disc": FAMILY_IDS.map((id) => (
      <LlmProviderCutoutMark key={id} family={id} size={32} />
    )),
    "On a given disc": FAMILY_IDS.map((id) => (
      <LlmProviderCutoutMark key={id} family={id} size={32} disc="#27272A" glyphScale={0.6} />
    )),
    "Without artwork": (
      <>
        <LlmProviderMark providerId="unknown" />
        <LlmProviderCutoutMark providerId="unknown" />
        <LlmProviderCutoutMark providerId="unknown" size={24} fallback="Z" />
        <LlmProviderCutoutMark size={24} letters="LM" color="#7C5CFF" />
      </>
    ),
    "In the kit's avatars and rows": (
      <LlmProviderBranding>
        {[...FAMILY_IDS, "unknown"].map((id) => (
          <AgentAvatar key={id} providerId={id} label="Agent" size={32} />
        ))}
        {FAMILY_IDS.map((id) => (
          <ProviderLineMark key={id} providerId={id} />
        ))}
      </LlmProviderBranding>
    ),
  },
};
