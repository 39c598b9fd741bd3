import { createHash, generateKeyPairSync, randomBytes, randomUUID, sign } from "node:crypto";

/** Signs mobile UI releases. */
export interface Publisher {
  /** SPKI in unpadded base64url, as the client's page expects it in its URL. */
  readonly publicKey: string;
  /** Returns the value of the update engine's signature header. */
  sign(manifest: Uint8Array): string;
}

export interface MobileUiReleaseOptions {
  readonly publisher: Publisher;
  /** The title that the placeholder UI shows. */
  readonly title: string;
  readonly runtimeVersion: string;
  readonly desktopVersion?: string;
  readonly channel?: string;
  /** A built mobile UI (`dev/mobileUi`), served instead of the placeholder. */
  readonly script?: Uint8Array | undefined;
  /** The size of a filler asset that is downloaded along with the UI's script. */
  readonly pictureBytes?: number;
}

export interface MobileUiReleaseAsset {
  /** SHA-256 in hexadecimal. */
  readonly key: string;
  readonly contentType: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

export interface MobileUiRelease
  extends Required<Omit<MobileUiReleaseOptions, "script" | "pictureBytes">> {
  readonly updateId: string;
  readonly manifest: Uint8Array<ArrayBuffer>;
  readonly manifestSignature: string;
  readonly assets: readonly MobileUiReleaseAsset[];
  readonly totalBytes: number;
}

export function createPublisher(): Publisher {
  const { publicKey, privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  return {
    publicKey: publicKey.export({ type: "spki", format: "der" }).toString("base64url"),
    sign: (manifest) =>
      `sig="${sign("sha256", manifest, privateKey).toString("base64")}", keyid="main"`,
  };
}

/**
 * Without a `script`, the release is a placeholder that shows its update id and account, plus a
 * large filler picture.
 */
export function createMobileUiRelease(options: MobileUiReleaseOptions): MobileUiRelease {
  const {
    publisher,
    title,
    runtimeVersion,
    pictureBytes = options.script ? 0 : 3_000_000,
  } = options;
  const { desktopVersion = "1.0.0", channel = "production" } = options;
  const updateId = randomUUID();
  const script = asset(
    "application/javascript",
    options.script ?? Buffer.from(placeholderScript(title)),
  );
  const pictures = pictureBytes > 0 ? [asset("image/png", randomBytes(pictureBytes))] : [];
  const totalBytes = script.bytes.length + pictureBytes;
  const entry = ({ key, contentType }: MobileUiReleaseAsset, fileExtension: string) => ({
    key,
    contentType,
    fileExtension,
    hash: Buffer.from(key, "hex").toString("base64url"),
    url: `http://127.0.0.1:13041/v3/mobile-updates/assets/${runtimeVersion}/${key}`,
  });
  const manifest = toBytes({
    id: updateId,
    createdAt: new Date().toISOString(),
    runtimeVersion,
    launchAsset: entry(script, ".bundle"),
    assets: pictures.map((picture) => entry(picture, ".png")),
    metadata: {
      channel,
      desktopVersion,
      mobileUiApiVersion: 1,
      totalDownloadSizeBytes: totalBytes,
    },
    extra: {},
  });
  return {
    publisher,
    title,
    runtimeVersion,
    desktopVersion,
    channel,
    updateId,
    manifest,
    manifestSignature: publisher.sign(manifest),
    assets: [script, ...pictures],
    totalBytes,
  };
}

export function toBytes(document: object): Uint8Array<ArrayBuffer> {
  return new Uint8Array(Buffer.from(JSON.stringify(document)));
}

export function digestOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

/** A copy with one byte changed, to simulate corruption in transit. */
export function withChangedByte(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const changed = new Uint8Array(bytes);
  changed[0] = (changed[0] ?? 0) ^ 1;
  return changed;
}

function asset(contentType: string, content: Uint8Array): MobileUiReleaseAsset {
  return { key: digestOf(content), contentType, bytes: new Uint8Array(content) };
}

/** The script runs in the page and receives `stage`; see `startMobileUi`. */
function placeholderScript(title: string): string {
  return `
stage.describeLaunch().then(({ account, isAccepted }) => {
  const lines = [
    ["h1", ${JSON.stringify(title)}],
    ["p", "Update " + stage.updateId],
    ["p", account ? "Account: " + account : "No account"],
    ["p", isAccepted ? "This phone has accepted it." : "Nobody has accepted it."],
  ];
  stage.root.replaceChildren(...lines.map(([name, text]) => {
    const line = document.createElement(name);
    line.textContent = text;
    return line;
  }));
  const button = document.createElement("button");
  button.textContent = "Remove this update";
  button.onclick = stage.remove;
  stage.root.append(button);
  Object.assign(stage.root.style, { display: "block", padding: "24px", font: "16px sans-serif" });
  document.body.style.background = "#fff";
});
`;
}
