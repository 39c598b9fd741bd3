/** Lists the generated files that a forked history refers to and gives each one canonical path. */
import { asRecord, isFilledText, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  type FileReference,
  forkArtifactPath,
  invalidReferenceError,
  parseFileEventReference,
  parseReference,
} from "./fileReferences";
import { rewriteProse } from "./proseSegments";
import { referenceTokens } from "./referenceTokens";

const MAX_ARTIFACTS = 32;
/**
 * Applies to each artifact separately, after duplicates are removed.
 */
const MAX_ORIGINAL_URLS = 32;
/**
 * 8 × 1024 × 1024 bytes. A file of exactly this size still passes.
 */
const MAX_FILE_BYTES = 8_388_608;
/**
 * Compared only where both descriptions have the field. Original addresses are missing here
 * because they may differ and are combined instead.
 */
const FIELDS_THAT_MUST_AGREE = [
  "expectedName",
  "expectedSize",
  "expectedMimeType",
  "referencedSessionId",
] as const;

/** The expected fields are what a file event promised; the server checks them against the file. */
export interface ForkArtifact extends FileReference {
  readonly expectedName?: string;
  readonly expectedSize?: number;
  readonly expectedMimeType?: string;
}

type Artifacts = Map<string, ForkArtifact>;

/** Returns rewritten copies and leaves the given records unchanged. */
export function prepareForkArtifacts(
  records: readonly UnknownRecord[],
  serverUrl: string,
): { records: UnknownRecord[]; artifacts: ForkArtifact[] } {
  // Filled as a side effect while texts and events are rewritten.
  const artifacts: Artifacts = new Map();
  const rewriteText = (text: string): string =>
    rewriteProse(text, (prose) => rewriteReferences(prose, serverUrl, artifacts));

  const rewriteEvent = (event: UnknownRecord): UnknownRecord => {
    if (event.t === "file") {
      const artifact = readFileEvent(event, serverUrl);
      addArtifact(artifacts, artifact);
      // Building the path also refuses a malformed ref, which readFileEvent lets through when the
      // event has no url. The canonical url is set even if the event had none.
      return { ...event, url: forkArtifactPath(artifact.ref) };
    }
    if (event.t === "text") return withRewritten(event, "text", rewriteText);
    // Other kinds of event pass through as they are, so addresses inside them are neither
    // rewritten nor listed.
    return event.t === "tool-call-end" ? withRewritten(event, "result", rewriteText) : event;
  };

  // The order of the two properties matters: mapping the records fills the map, so the artifacts
  // have to be evaluated second.
  return {
    records: records.map((record) => {
      const content = asRecord(record.content);
      if (record.role === "user" && typeof content.text === "string") {
        return { ...record, content: withRewritten(content, "text", rewriteText) };
      }
      return record.role === "session"
        ? { ...record, content: withEvent(content, rewriteEvent) }
        : record;
    }),
    artifacts: [...artifacts.values()].sort((left, right) => left.ref.localeCompare(right.ref)),
  };
}

/** An envelope is either the record's content or wrapped in it as {type: "session", data}. */
function withEvent(
  content: UnknownRecord,
  rewrite: (event: UnknownRecord) => UnknownRecord,
): UnknownRecord {
  const inEnvelope = (envelope: UnknownRecord): UnknownRecord =>
    isRecord(envelope.ev) ? { ...envelope, ev: rewrite(envelope.ev) } : envelope;
  return content.type === "session" && isRecord(content.data)
    ? { ...content, data: inEnvelope(content.data) }
    : inEnvelope(content);
}

function withRewritten(
  record: UnknownRecord,
  field: string,
  rewrite: (text: string) => string,
): UnknownRecord {
  const text = record[field];
  // A missing or non-text field is left alone, so no field is added to the record.
  return typeof text === "string" ? { ...record, [field]: rewrite(text) } : record;
}

function rewriteReferences(prose: string, serverUrl: string, artifacts: Artifacts): string {
  let result = "";
  let copiedUpTo = 0;
  // Copying in one pass relies on the spans being sorted and free of overlaps. In "see X now",
  // with X an address, the loop appends "see " and the short path, and the final slice adds "
  // now".
  for (const { start, end } of referenceTokens(prose)) {
    const reference = parseReference(prose.slice(start, end), serverUrl);
    // A skipped token does not move copiedUpTo, so the next slice carries it over unchanged.
    if (!reference) continue;
    addArtifact(artifacts, reference);
    result += prose.slice(copiedUpTo, start) + forkArtifactPath(reference.ref);
    copiedUpTo = end;
  }
  return result + prose.slice(copiedUpTo);
}

function readFileEvent(event: UnknownRecord, serverUrl: string): ForkArtifact {
  const { ref, name, size, mimeType, url } = event;
  if (typeof ref !== "string" || !isFilledText(name) || !isFileSize(size)) {
    throw invalidReferenceError();
  }
  if (mimeType !== undefined && typeof mimeType !== "string") throw invalidReferenceError();

  const reference: FileReference | null =
    url === undefined
      ? { ref }
      : parseFileEventReference(typeof url === "string" ? url : "", serverUrl);
  // A reference that could not be parsed fails here too, since undefined differs from the ref. An
  // address on another origin is accepted only together with a type.
  if (reference?.ref !== ref || (reference.originalUrls && !isFilledText(mimeType))) {
    throw invalidReferenceError();
  }
  return {
    ...reference,
    expectedName: name,
    expectedSize: size,
    ...(mimeType && { expectedMimeType: mimeType }),
  };
}

function isFileSize(size: unknown): size is number {
  return typeof size === "number" && Number.isInteger(size) && size >= 0 && size <= MAX_FILE_BYTES;
}

function addArtifact(artifacts: Artifacts, added: ForkArtifact): void {
  const listed = artifacts.get(added.ref);
  // Only a new ref can exceed the limit. With 32 files listed, another mention of one of them is
  // still merged.
  if (!listed && artifacts.size === MAX_ARTIFACTS) {
    throw new Error("This fork includes more than 32 generated files. Choose a shorter history.");
  }
  artifacts.set(added.ref, listed ? mergeArtifacts(listed, added) : added);
}

function mergeArtifacts(listed: ForkArtifact, added: ForkArtifact): ForkArtifact {
  // A link that knows just the session and an event that knows just name and size do not conflict,
  // so they complete each other. Sizes 3 and 4 for one ref do conflict.
  const disagree = FIELDS_THAT_MUST_AGREE.some(
    (field) => field in listed && field in added && listed[field] !== added[field],
  );
  const urls = new Set([...(listed.originalUrls ?? []), ...(added.originalUrls ?? [])]);
  if (disagree || urls.size > MAX_ORIGINAL_URLS) throw invalidReferenceError();
  // Shared fields are equal by now, so the order of the spreads does not matter for them. The
  // addresses need the explicit union, or one list would replace the other; sorting makes it
  // independent of the order in which they were found.
  return { ...listed, ...added, ...(urls.size > 0 && { originalUrls: [...urls].sort() }) };
}
