/**
 * Pairing over Wi-Fi: a computer broadcasts its offer on the local network, or lists it on the
 * account server, and a phone finds it without any typing.
 */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isFiniteNumber, isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { invokeShell } from "@zanvo/zoda/platform/desktopShell";
import { lanPairingListener } from "@zanvo/zoda/platform/lanPairing";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import { requestJson } from "@zanvo/zoda/server/requests";
import { type DevicePairingOobPayload, isDevicePairingOobPayload } from "./devicePairingOffer";
import { pairingFetch, readJsonAnswer, refusalOf } from "./pairingHttp";

/**
 * The parser compares the magic and the version exactly, so after a change to either, devices with
 * the old value ignore the new datagrams.
 */
export const LAN_PAIRING_MAGIC = "zanvo-pairing-lan";
export const LAN_PAIRING_VERSION = 1;
/** The UDP port of the broadcasts. The shell and the phone's listener use the same one. */
export const LAN_PAIRING_UDP_PORT = 58_473;

/**
 * The builder shortens a longer lifetime to this, whereas the parser refuses it.
 */
const LAN_PAIRING_MAX_LIFETIME_MS = 120_000;
const MIN_LIFETIME_MS = 5000;
/**
 * Counts the UTF-8 bytes of the whole JSON text, not its characters.
 */
const LAN_PAIRING_MAX_DATAGRAM_BYTES = 1200;
const MAX_RELAY_URL_LENGTH = 512;
const LAN_PAIRING_LISTEN_TIMEOUT_MS = 4000;
const SHORTEST_LISTEN_MS = 250;
const LONGEST_LISTEN_MS = 8000;

/** The datagram's content, sent as JSON. */
export interface LanPairingBeaconEnvelope {
  readonly magic: typeof LAN_PAIRING_MAGIC;
  readonly version: typeof LAN_PAIRING_VERSION;
  /**
   * In milliseconds since the epoch, and compared with the receiver's own clock.
   */
  readonly expiresAtMs: number;
  readonly label?: string;
  readonly payload: DevicePairingOobPayload;
}

/**
 * An offer received by broadcast or from the server's list, with the name of the device that made
 * it.
 */
export interface LanPairingBeacon extends DevicePairingOobPayload {
  /**
   * An entry from the server's list may already have expired; discovery filters those out.
   */
  readonly expiresAtMs: number;
  readonly label?: string;
}

/**
 * Builds what the parser below will accept and throws on anything else, so that a bad offer fails
 * at the sender instead of being silently dropped by the receivers.
 */
export function buildLanPairingBeaconEnvelope(
  offer: DevicePairingOobPayload,
  expiresAtMs: number,
  label = "",
  now = Date.now(),
): LanPairingBeaconEnvelope {
  assertProxyOob(offer);
  if (!Number.isFinite(expiresAtMs)) throw new Error("LAN pairing expiry is invalid.");
  // An expiry 600,000 ms ahead becomes 120,000 ms ahead; one 60,000 ms ahead stays as it is.
  const expiry = Math.min(Math.trunc(expiresAtMs), now + LAN_PAIRING_MAX_LIFETIME_MS);
  if (expiry <= now + MIN_LIFETIME_MS) {
    throw new Error("LAN pairing must remain valid for at least 5 seconds.");
  }
  const name = label.trim();
  if (!isLabel(name)) throw new Error("LAN pairing label is invalid.");
  // An empty name adds no label key, because spreading an empty string adds nothing.
  const envelope: LanPairingBeaconEnvelope = {
    magic: LAN_PAIRING_MAGIC,
    version: LAN_PAIRING_VERSION,
    expiresAtMs: expiry,
    ...(name && { label: name }),
    payload: offerOf(offer),
  };
  // The size is checked last because fields within their own limits can still be too much
  // together: 512 for the URL, three tokens of 160 and 320 bytes of emoji already make 1312.
  if (encodeUtf8(JSON.stringify(envelope)).length > LAN_PAIRING_MAX_DATAGRAM_BYTES) {
    throw new Error("LAN pairing beacon exceeds the datagram size limit.");
  }
  return envelope;
}

/** Returns null for any invalid datagram: anyone on the network can send one. */
export function parseLanPairingBeaconDatagram(
  text: string,
  now = Date.now(),
): LanPairingBeacon | null {
  // The size is checked before the parsing, so an oversized text costs no more than its encoding.
  if (encodeUtf8(text).length > LAN_PAIRING_MAX_DATAGRAM_BYTES) return null;
  const envelope = parseJson(text);
  // The upper bound keeps a sender from making an offer outlive two minutes. It also stops a
  // number such as 1e999, which JSON parsing turns into Infinity.
  if (
    !isRecord(envelope) ||
    envelope.magic !== LAN_PAIRING_MAGIC ||
    envelope.version !== LAN_PAIRING_VERSION ||
    typeof envelope.expiresAtMs !== "number" ||
    envelope.expiresAtMs <= now ||
    envelope.expiresAtMs > now + LAN_PAIRING_MAX_LIFETIME_MS
  ) {
    return null;
  }
  // A label that is not text counts as absent, but one that is too long or has control characters
  // voids the whole datagram.
  const label = typeof envelope.label === "string" ? envelope.label.trim() : "";
  if (!isLabel(label)) return null;
  const offer = envelope.payload;
  try {
    assertProxyOob(offer);
  } catch {
    return null;
  }
  return {
    ...offerOf(offer),
    expiresAtMs: Math.trunc(envelope.expiresAtMs),
    ...(label && { label }),
  };
}

export function isNativeLanPairingListenerAvailable(): boolean {
  return lanPairingListener() !== null;
}

/**
 * Null stands alike for no listener, no text received and an invalid datagram. An error of the
 * listener itself reaches the caller, and discovery records it.
 */
export async function listenForNativeLanPairingBeacon(
  milliseconds = LAN_PAIRING_LISTEN_TIMEOUT_MS,
): Promise<LanPairingBeacon | null> {
  const listener = lanPairingListener();
  if (!listener) return null;
  const text = await listener.listen(
    Math.min(Math.max(Math.trunc(milliseconds), SHORTEST_LISTEN_MS), LONGEST_LISTEN_MS),
  );
  return text ? parseLanPairingBeaconDatagram(text) : null;
}

/** Lets the desktop shell broadcast the offer until the returned function is called or it expires. */
export async function startLanPairingBeacon(
  offer: DevicePairingOobPayload,
  expiresAtMs: number,
  label?: string,
): Promise<() => Promise<void>> {
  if (!hasDesktopShell()) {
    throw new Error("Wi-Fi pairing advertisement requires the Zanvo Zoda desktop app.");
  }
  // The offer is validated here, before the shell is asked to send anything.
  const beacon = buildLanPairingBeaconEnvelope(offer, expiresAtMs, label);
  const beaconId = await invokeShell("start_lan_pairing_beacon", { beacon });
  // The identifier stays a string: up to 32 digits are more than a number can hold exactly.
  if (typeof beaconId !== "string" || !/^\d{1,32}$/.test(beaconId)) {
    throw new Error("The desktop LAN pairing broadcaster returned an invalid identifier.");
  }
  let stopped = false;
  return async () => {
    if (stopped) return;
    // Set before the await, so that overlapping calls send only one stop command.
    stopped = true;
    await invokeShell("stop_lan_pairing_beacon", { beaconId });
  };
}

/**
 * Lists the offer on the default host's server. The rules for broadcasts are not applied: neither
 * HTTPS nor a maximum lifetime is required here.
 */
export async function publishLanPairingBeacon(
  offer: DevicePairingOobPayload,
  expiresAtMs: number,
  label?: string,
): Promise<void> {
  // JSON leaves out undefined values, so an empty label is not sent at all.
  await requestJson("/v3/pairing-lan-beacons", {
    method: "POST",
    body: JSON.stringify({ ...offerOf(offer), expiresAtMs, label: label || undefined }),
  });
}

export async function listLanPairingBeacons(serverUrl: string): Promise<LanPairingBeacon[]> {
  const server = withoutTrailingSlashes(serverUrl.trim());
  const response = await pairingFetch(`${server}/v3/pairing-lan-beacons`, { method: "GET" });
  // The body is read before the status is checked, because the error message is made from both.
  const responseBody = await readJsonAnswer(response);
  if (!response.ok) throw new Error(`Wi‑Fi discovery failed: ${refusalOf(response, responseBody)}`);
  // The list may come bare or under "beacons". Any other shape counts as an empty list, and single
  // invalid entries are dropped.
  const entries = isRecord(responseBody) ? responseBody.beacons : responseBody;
  return Array.isArray(entries) ? entries.flatMap(readListedBeacon) : [];
}

/** Servers to query in addition to the default host's. */
export function lanPairingProbeUrls(): readonly string[] {
  return [];
}

/**
 * Tries the broadcast first and then the servers one after another, and returns the first live
 * offer. A failing source does not end the search; its error is kept for the final message.
 * Finding nothing is reported as an exception, never as null.
 */
export async function discoverLanPairingPayload(
  onStatus: (status: string) => void = () => undefined,
): Promise<LanPairingBeacon> {
  const failures: string[] = [];
  if (isNativeLanPairingListenerAvailable()) {
    onStatus("Listening for a Zanvo Zoda desktop on this Wi-Fi…");
    try {
      const beacon = await listenForNativeLanPairingBeacon();
      if (beacon) {
        onStatus(`Found ${beacon.label ?? "Zanvo Zoda"} on Wi-Fi.`);
        return beacon;
      }
    } catch (error) {
      failures.push(`native Wi-Fi listener: ${messageOf(error)}`);
    }
  }
  const probes = await serversToProbe();
  const count = `${probes.length} probe${probes.length === 1 ? "" : "s"}`;
  onStatus(`Looking for a Zanvo Zoda device on this Wi‑Fi (${count})…`);
  for (const probe of probes) {
    try {
      const beacon = latest(await listLanPairingBeacons(probe));
      if (beacon) {
        onStatus(`Found ${beacon.label ?? "Zanvo Zoda"} on Wi‑Fi.`);
        return beacon;
      }
    } catch (error) {
      failures.push(`${probe}: ${messageOf(error)}`);
    }
  }
  // Only the first failure is shown, and the listener's comes before any server's. A source that
  // merely found nothing adds none, so the advice appears only if nothing failed.
  const hint = failures[0] ?? "On the other device open Connect device → Find on Wi‑Fi.";
  throw new Error(`No pairing advertised on this Wi‑Fi. ${hint}`);
}

/**
 * Only HTTPS relay sessions may be broadcast, because everyone on the network can read the
 * datagram.
 */
function assertProxyOob(offer: unknown): asserts offer is DevicePairingOobPayload {
  // The guard has to come first: it proves that the fields are text before their lengths and
  // characters are checked.
  if (
    !isDevicePairingOobPayload(offer) ||
    !isToken(offer.serverIdentity, 8) ||
    !isToken(offer.pairingId, 16) ||
    !isToken(offer.claimSecret, 43)
  ) {
    throw new Error("LAN pairing payload is invalid.");
  }
  if (!URL.canParse(offer.serverUrl)) throw new Error("LAN pairing relay URL is invalid.");
  const { protocol, username, password, search, hash } = new URL(offer.serverUrl);
  // The joined string is empty only if the URL has no user name, password, query or fragment.
  if (
    protocol !== "https:" ||
    username + password + search + hash !== "" ||
    offer.serverUrl.length > MAX_RELAY_URL_LENGTH
  ) {
    throw new Error("LAN pairing relay must use a bounded HTTPS session URL.");
  }
}

function isToken(text: string, minimum: number): boolean {
  // Without the u flag, \w matches only ASCII letters, digits and the underscore, so a token takes
  // one byte per character and needs no escaping in JSON.
  return text.length >= minimum && text.length <= 160 && /^[\w.:-]+$/.test(text);
}

/** At most 80 code points, none of them a control character. */
function isLabel(label: string): boolean {
  // Spreading splits by code point, so an emoji outside the basic plane counts once instead of
  // twice.
  return [...label].length <= 80 && !/\p{Cc}/u.test(label);
}

/**
 * Copies just the offer's own fields, so that extra properties of a caller's object or of received
 * JSON are not passed on.
 */
function offerOf({
  serverUrl,
  serverIdentity,
  pairingId,
  claimSecret,
}: DevicePairingOobPayload): DevicePairingOobPayload {
  return { serverUrl, serverIdentity, protocolVersion: 3, pairingId, claimSecret };
}

/**
 * Returns a list of one or none, so that flatMap drops invalid entries. The checks are looser than
 * for a broadcast: a plain HTTP address passes.
 */
function readListedBeacon(entry: unknown): LanPairingBeacon[] {
  if (!isDevicePairingOobPayload(entry)) return [];
  const { expiresAtMs, label } = entry as Partial<Record<keyof LanPairingBeacon, unknown>>;
  if (!isFiniteNumber(expiresAtMs)) return [];
  const name = typeof label === "string" ? label.trim() : "";
  return [{ ...offerOf(entry), expiresAtMs, ...(name && { label: name }) }];
}

/**
 * Of offers expiring in 30, 60 and -1 seconds, the one with 60 is returned; if none is live, the
 * result is undefined. The filter makes a new array, so sorting leaves the caller's list alone.
 */
function latest(beacons: readonly LanPairingBeacon[]): LanPairingBeacon | undefined {
  const now = Date.now();
  return beacons
    .filter(({ expiresAtMs }) => expiresAtMs > now)
    .sort((first, second) => second.expiresAtMs - first.expiresAtMs)[0];
}

async function serversToProbe(): Promise<string[]> {
  const servers = [...lanPairingProbeUrls()];
  try {
    const serverUrl = await getDefaultZanvoZodaHost().api.getServerUrl();
    servers.push(withoutTrailingSlashes(serverUrl.trim()));
  } catch {
    // A phone without an account has no default host.
  }
  // Slashes are stripped before this step, so a server that is also among the extra URLs in that
  // form is queried once. Empty addresses are left out.
  return [...new Set(servers)].filter(Boolean);
}
