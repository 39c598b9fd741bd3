/*
 * Renders an open dropdown inside the branding provider and looks for an image in each row. This
 * covers the whole path from a provider id, through the catalog and the verified artwork, to the
 * kit's menu.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { Dropdown } from "@zanvo/zoda/ui/controls/menus/dropdownControls";
import { expect, test } from "vitest";
import { BUILTIN_PROVIDER_FAMILIES } from "../builtinFamilies";
import { LlmProviderBranding } from "./providerBranding";

test("a dropdown shows a known provider's artwork, and a plain disc for an unknown one", async () => {
  const providerIds = [BUILTIN_PROVIDER_FAMILIES[0]?.id ?? "", "unknown"];
  render(
    <LlmProviderBranding>
      <Dropdown
        open
        label="Provider"
        options={providerIds.map((id) => ({ id, label: id, providerId: id }))}
        onChange={() => {}}
      />
    </LlmProviderBranding>,
  );
  // Queries the rows afresh on each call, since the image appears only after the artwork has
  // loaded.
  const hasArtwork = () =>
    screen.getAllByRole("menuitemradio").map((item) => item.querySelector("img") !== null);
  await waitFor(() => expect(hasArtwork()).toEqual([true, false]), { timeout: 5000 });
});
