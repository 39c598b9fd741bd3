/**
 * The families that ship with the client, so that their ids have a name and a mark before the
 * server's catalog has loaded. The marks are plain shapes in each family's accent colour.
 */
import type { ProviderFamily } from "./catalogTypes";
import { BUILTIN_PACKAGE_ID } from "./identifiers";

/**
 * A file carried in the source. Nothing here computes the digest from the content, so whoever
 * replaces `base64` must replace `sha256` with it.
 */
interface InlineFile {
  readonly sha256: string;
  readonly base64: string;
}

/**
 * The short form of a family, from which the full `ProviderFamily` is built below.
 */
interface BuiltinFamily {
  /**
   * Unique within this list, because it becomes both the last part of the family id and the folder
   * in the asset paths.
   */
  readonly localId: string;
  /**
   * Shown as the name and also placed at the start of the generated description, so it has to read
   * well before "hosted inference and account connections."
   */
  readonly label: string;
  readonly accentColor: string;
  /**
   * Becomes the monochrome mark, which is recoloured when it is drawn. Its paint must therefore be
   * one that `colorizeMonochromeSvg` replaces, such as `currentColor`.
   */
  readonly svg: InlineFile;
  /**
   * Becomes the colour mark.
   */
  readonly png: InlineFile;
}

/**
 * The order here is the order of the exported list. A new entry needs both files, since the
 * mapping below reads the two without a check.
 */
const FAMILIES: readonly BuiltinFamily[] = [
  {
    localId: "openai",
    label: "OpenAI",
    accentColor: "#10A37F",
    svg: {
      sha256: "b43a794fe908df4e7960127b4db6505b1bdd076ed7f5558aa04eddfe9d43b92f",
      base64:
        "PHN2ZyB4bWxucz0iaHR0cDovL3d3dy53My5vcmcvMjAwMC9zdmciIHZpZXdCb3g9IjAgMCAyNCAyNCIgZmlsbD0iY3VycmVudENvbG9yIj48cGF0aCBkPSJNMTIgMmExMCAxMCAwIDEgMCAwIDIwIDEwIDEwIDAgMCAwIDAtMjB6bTAgNWE1IDUgMCAxIDEgMCAxMCA1IDUgMCAwIDEgMC0xMHoiLz48L3N2Zz4=",
    },
    png: {
      sha256: "76f916f1e7d082675c8521c4e68674885ffdac932942bad0fbd980959292aee8",
      base64:
        "iVBORw0KGgoAAAANSUhEUgAAAEAAAABABAMAAABYR2ztAAAAMFBMVEUQo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38Qo38B5YxUAAAAEHRSTlMAESIzRFVmd4iZqrvM3e7/dpUBFQAAATRJREFUeNpjYBhyQKRjzakOR5zSrOv+g8GrAOzyEu//Q8G/Rqzy/5EAFhVs/1FAAro8435UBb8F0BTY/UcDj1Hlmf9jAAMUBfaYCj4TMADVCDlsCh4iKdiPTcFvnGGAGRbyCMEzZxDsj3AF/TCh5woMDEx1MN4PeCjCRL5B+PkwPiw0OaD8P1ABxvNQgQaoAj4ofwHMSC6owAMoPx5qAMJbUCO+Qrnr0R0N89YvKPc9RhKABsw/FE/8Q46c98jeYIFwviMrqIeIOSD78hOyAn1kf0IVfEBWwI+sAOrrA8gKeJBDhge3ggPEKSBoBUFHEvQmwYAiGNQEI4twdBNMMASTHMFESzDZE8w4hLMewcxLMPsTLkAIFkEECzHCxSDBgpRwUUywMCdcHRCuUAhXSYQrtUELACbSR7AE4+FHAAAAAElFTkSuQmCC",
    },
  },
  {
    localId: "anthropic",
    label: "Anthropic",
    accentColor: "#D97757",
    svg: {
      sha256: "3c402c316e20e5fec8de73aae0e9647f9218989a1c21d4f21120da64a92b49f2",
      base64:
        "PHN2ZyB4bWxucz0iaHR0cDovL3d3dy53My5vcmcvMjAwMC9zdmciIHZpZXdCb3g9IjAgMCAyNCAyNCIgZmlsbD0iY3VycmVudENvbG9yIj48cGF0aCBkPSJNMTIgMmw5IDE3aC01bC00LTgtNCA4SDN6Ii8+PC9zdmc+",
    },
    png: {
      sha256: "4cb5fa0ee12779cd6dc5dbfc33a68b4f43351caa5abd2253ea1163d2e885e2d1",
      base64:
        "iVBORw0KGgoAAAANSUhEUgAAAEAAAABABAMAAABYR2ztAAAAMFBMVEXZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fZd1fQjAL5AAAAEHRSTlMAESIzRFVmd4iZqrvM3e7/dpUBFQAAATVJREFUeNrtkt0JwjAURqtI0SriBrqBK7iBC/jgBq7gBrqBDiDoBvriiwiukA2KUoI/pVfTJCZp702fBb+XQnOa3PR8QfCDqQ8qgGhdAQxvFcD+5V9vAIy8QAfg4AXGAIkXuACkvvUQPpl6gK4AmAeYCYB7gFgAGb3ehDxzEuhL4EoCCwncqfUaqPQIoKWBJaVaA5TyrQaeRNvgG7x3bQPsKNU6CaVaJyXaZjLC2yZM5b7Q3uWqgasHpRpYFwjloTx8qp9428SXaidCNdez3AnVTG9VUt78Hh3iveub4WO0dytzfTnEA1XNzH0KyiPr9mqINdK2zP6nbu/2tgE5xAtRzeyf6ijvOALUEIdS2zJXbFJqG3erkZZUM9espbz4oviB2jIrtsv0bnMWORpgkr84Bf/8Vt5fTbBNcWAYBAAAAABJRU5ErkJggg==",
    },
  },
  {
    localId: "gemini",
    label: "Gemini",
    accentColor: "#4285F4",
    svg: {
      sha256: "0a315970348e5d27c64d889fe4deeea0bd6759d8fed374891c693da0854603ab",
      base64:
        "PHN2ZyB4bWxucz0iaHR0cDovL3d3dy53My5vcmcvMjAwMC9zdmciIHZpZXdCb3g9IjAgMCAyNCAyNCIgZmlsbD0iY3VycmVudENvbG9yIj48cGF0aCBkPSJNMTIgMWwxMSAxMS0xMSAxMUwxIDEyeiIvPjwvc3ZnPg==",
    },
    png: {
      sha256: "864dd74c5e6d15aa1e31e115639910015b51b6ca33bdae8f1d2c493a38dc21c1",
      base64:
        "iVBORw0KGgoAAAANSUhEUgAAAEAAAABABAMAAABYR2ztAAAAMFBMVEVChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfRChfTP4QxqAAAAEHRSTlMAESIzRFVmd4iZqrvM3e7/dpUBFQAAAMFJREFUeNqt1esNgCAMRlHcwAXYfx4mcBJTHyDyaHtjIr/JQaH9GsLfa1lhQ0wAbLtPRJHkAyIucQIucQEucQMOkQGHKIBJPIBJVMAgXsAgGkAlWkAlOkAhekAhBmAiRmAiJmAgZmAgFKAjNKAjVKAhdKAhDKASFlAJEyiEDRTCATKBG/AI/Ej+Tbwovmp8LH5uLBguOSxaLntsHG49bF5ufwwQjiAMMY5BDFKOYgxzHgc4UHgk4VDjsYiDlUfz93UAeq5fEKM6I3UAAAAASUVORK5CYII=",
    },
  },
];

/**
 * Built once when the module loads, in the same shape that `resolveFamily` gives to declared
 * families, so code that takes a `ProviderFamily` can handle either kind.
 */
export const BUILTIN_PROVIDER_FAMILIES: readonly ProviderFamily[] = FAMILIES.map(
  ({ localId, label, accentColor, svg, png }) => {
    // For `openai` and `monochrome.svg` the path is `provider-branding/openai/monochrome.svg`, and
    // the digest gets the prefix `sha256:`. The content travels in the data URL itself, so reading
    // it needs neither a host nor a server.
    const asset = (name: string, mediaType: string, { sha256, base64 }: InlineFile) => ({
      path: `provider-branding/${localId}/${name}`,
      mediaType,
      digest: `sha256:${sha256}`,
      url: `data:${mediaType};base64,${base64}`,
    });
    // The id joins package and local id with a slash, as for declared families. The package part
    // keeps a built-in family apart from a family of the same local id in another package.
    return {
      id: `${BUILTIN_PACKAGE_ID}/${localId}`,
      extensionId: BUILTIN_PACKAGE_ID,
      label,
      description: `${label} hosted inference and account connections.`,
      branding: {
        monochromeSvg: asset("monochrome.svg", "image/svg+xml", svg),
        colorPng: asset("color.png", "image/png", png),
        accentColor,
      },
    };
  },
);
