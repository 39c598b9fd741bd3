/*
 * Serves an update manifest and its assets below one route to authenticated requests. A request is
 * first matched by path, then authenticated, and then goes to the manifest for the exact route or
 * to the assets for a longer path. The flag set by spoil is read at each asset request, so it
 * takes effect at once and can be undone.
 */
import type { AccountServer } from "./accountServer";
import { type MobileUiRelease, withChangedByte } from "./mobileUiRelease";
import type { Service } from "./serve";

export interface PairedMobileUpdatesOptions {
  /** Only the account's own devices get the UI. */
  readonly accounts: Pick<AccountServer, "authenticate">;
  readonly release: MobileUiRelease;
}

export interface PairedMobileUpdates extends Service {
  /** While true, every asset is served with one corrupted byte. */
  spoil(isSpoiled: boolean): void;
}

const ROUTE = "/v3/mobile-updates";

/** Serves the paired computer's mobile UI. Assets can be fetched whole or in parts. */
export function createPairedMobileUpdates({
  accounts,
  release,
}: PairedMobileUpdatesOptions): PairedMobileUpdates {
  let isSpoiled = false;

  function serveManifest({ headers }: Request): Response {
    const isOurs =
      headers.get("expo-platform") === "android" &&
      headers.get("expo-protocol-version") === "1" &&
      headers.get("expo-runtime-version") === release.runtimeVersion &&
      headers.get("expo-channel-name") === release.channel;
    if (!isOurs) return Response.json({ error: "unsupported_phone" }, { status: 400 });
    const protocol = { "expo-protocol-version": "1", "expo-sfv-version": "0" };
    // A phone that already runs this update gets an empty 204, still with the protocol headers.
    if (headers.get("expo-current-update-id") === release.updateId) {
      return new Response(null, { status: 204, headers: protocol });
    }
    return new Response(release.manifest, {
      headers: {
        ...protocol,
        "content-type": "application/expo+json",
        "expo-signature": release.manifestSignature,
      },
    });
  }

  function serveAsset(url: URL): Response {
    const asset = release.assets.find(
      ({ key }) => url.pathname === `${ROUTE}/assets/${release.runtimeVersion}/${key}`,
    );
    if (!asset) return Response.json({ error: "not_found" }, { status: 404 });
    const bytes = isSpoiled ? withChangedByte(asset.bytes) : asset.bytes;
    const headers = { "content-type": asset.contentType };
    // A missing length becomes 0 and selects the whole asset. For 250 bytes, offset 200 and length
    // 100 return the last 50, while the size header still says 250, so the phone can tell when it
    // has everything.
    const length = Number(url.searchParams.get("length"));
    if (!length) return new Response(bytes, { headers });
    const offset = Number(url.searchParams.get("offset"));
    return new Response(bytes.slice(offset, offset + length), {
      headers: { ...headers, "x-zanvo-asset-size": String(bytes.length) },
    });
  }

  return {
    spoil(next) {
      isSpoiled = next;
    },
    fetch(request) {
      const url = new URL(request.url);
      // The slash keeps out longer names such as "/v3/mobile-updates-old". Foreign paths get null
      // before authentication, so they are never answered with a 401 here.
      if (url.pathname !== ROUTE && !url.pathname.startsWith(`${ROUTE}/`)) return null;
      if (!accounts.authenticate(request)) {
        return Response.json({ error: "unauthorized" }, { status: 401 });
      }
      return url.pathname === ROUTE ? serveManifest(request) : serveAsset(url);
    },
  };
}
