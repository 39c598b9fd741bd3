import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import type { ProvidesEntry } from "../contracts/providesEntries";

/** One extension as offered. Fields of type `unknown` are passed on as the server sent them. */
export interface ExtensionManifest {
  readonly sourceKind?: string;
  readonly catalogSourceId?: string;
  readonly id: string;
  readonly name?: string;
  readonly description?: string;
  readonly version?: string;
  readonly publisher?: string;
  readonly kind: string;
  readonly category: "theme" | "source" | "host" | "ui" | "developer";
  readonly icon?: string;
  readonly images?: readonly ExtensionImage[];
  readonly changelog?: ExtensionChangelog;
  readonly status: "available" | "preview";
  readonly installable: boolean;
  readonly defaultInstalled?: false;
  /** What the extension asks for, not what it was granted. */
  readonly capabilities?: readonly string[];
  readonly requires?: unknown;
  readonly permissions?: unknown;
  readonly updateChannels?: unknown;
  readonly publisherTrustStatus?: unknown;
  readonly shiftSource?: unknown;
  readonly contractIds?: readonly string[];
  readonly components?: readonly ExtensionComponent[];
  readonly provides?: readonly ProvidesEntry[];
}

export interface ExtensionImage {
  /** May be the publisher's own "data:" or "blob:" URL: show it as an image, never open it. */
  readonly url: string;
  readonly alt?: string;
  readonly caption?: string;
  readonly type?: string;
}

export interface ExtensionChangelog {
  /** Written by the publisher: open it only if it is an http(s) URL. */
  readonly url?: string;
  readonly entries: readonly {
    readonly version: string;
    readonly date?: string;
    readonly title?: string;
    readonly description?: string;
  }[];
}

export interface ExtensionComponent {
  readonly id?: string;
  /** "target" marks a component that runs on a target machine. */
  readonly cell?: string;
  readonly scope?: string;
  readonly entry?: { readonly command: string; readonly args?: readonly unknown[] };
  readonly command?: string;
  readonly args?: unknown;
  readonly requires?: unknown;
  /** The component's own capabilities. */
  readonly provides?: unknown;
  readonly placement?: UnknownRecord;
}
