/*
 * Translates a refused fork request into a sentence the user can act on, and keeps the status, the
 * code and the original failure on the new error. Status and code are read from the failure's
 * fields first and from its message as a fallback.
 */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord, lookUp, nullableString, numberOr } from "@zanvo/zoda/lib/records";

/**
 * The whole message has to fit: "409 Conflict: fork_artifact_expired" yields 409 and
 * fork_artifact_expired.
 */
const REFUSAL_IN_MESSAGE = /^(4\d\d) [^\r\n:]{1,80}: (fork_[a-z0-9_]+)$/;

const REFUSALS: Readonly<Record<string, string>> = {
  fork_generated_plain_chat_unsupported:
    "Generated-file forks need a code workspace with file tools. This plain chat cannot read those files. Nothing was forked.",
  fork_generated_requires_zoda_workspace:
    "Generated-file forks need a code workspace with file tools. Nothing was forked.",
  fork_artifact_expired:
    "An original generated file has expired. Choose a message before that file was shared. Nothing was forked.",
  fork_artifact_unavailable:
    "A generated file is missing or could not be verified. Choose a shorter history. Nothing was forked.",
  fork_artifact_origin_mismatch:
    "A generated-file reference does not match this conversation’s verified files. Nothing was forked.",
  fork_artifact_metadata_mismatch:
    "A generated-file reference does not match its original file. Nothing was forked.",
  fork_artifact_quota_exceeded:
    "The selected history has too many or too-large file references. Choose a shorter history. Nothing was forked.",
};

/** The server's refusal of a fork's files as a sentence for the user; null for any other failure. */
export function readableForkArtifactRequestError(failure: unknown): Error | null {
  const fields = asRecord(failure);
  const [, statusText, codeInText] = REFUSAL_IN_MESSAGE.exec(messageOf(failure)) ?? [];
  // Without a status in either place this is NaN, which fails both comparisons below, so the
  // result is null.
  const status = numberOr(fields.status, Number(statusText));
  const zoda = nullableString(fields.zoda) ?? codeInText;
  // A code without an entry above gives no sentence, and the caller then rethrows the original
  // error.
  const sentence = zoda && status >= 400 && status <= 499 && lookUp(REFUSALS, zoda);
  return sentence ? Object.assign(new Error(sentence), { zoda, status, cause: failure }) : null;
}
