/** Translates the server's codes and messages into sentences that are safe to show. */

export type DiagnosticCategory =
  | "access"
  | "request"
  | "permission-inspection"
  | "validation"
  | "signature"
  | "digest"
  | "artifact-transport"
  | "consent"
  | "target";

/**
 * `text` comes from the tables below and not from the server's value, which at most equals an
 * entry there.
 */
export interface Diagnostic {
  readonly text: string;
  readonly category: DiagnosticCategory;
}

/**
 * The key is a whole message or code in the exact rules, and the beginning of a message in the
 * prefix rules.
 */
type Rule = readonly [key: string, category: DiagnosticCategory, text?: string];

/**
 * Counted in UTF-16 units; a value of exactly this length is still looked up.
 */
const MAX_VALUE_LENGTH = 4096;

/** A rule without a text is a server sentence that is shown as it is. */
const EXACT_RULES: readonly Rule[] = [
  ["The signed package permissions could not be verified.", "permission-inspection"],
  [
    "The package's extension manifest is not valid for this Zanvo version; the publisher must rebuild it.",
    "validation",
  ],
  ["The package publisher signature does not establish artifact integrity.", "signature"],
  ["The selected artifact is not bound to the signed package manifest.", "digest"],
  ["The staged package artifact does not match its signed SHA-256.", "digest"],
  ["The selected artifact source is not supported.", "artifact-transport"],
  ["The selected local artifact is outside the package source directory.", "artifact-transport"],
  [
    "The selected local artifact is unavailable or exceeds the inspection size limit.",
    "artifact-transport",
  ],
  ["extension_not_found", "request", "The extension was not found."],
  ["insufficient_scope", "access", "The current account does not have the required permission."],
  [
    "native_dependency_consumer_signature_required",
    "signature",
    "A valid signed consumer package is required.",
  ],
  [
    "installed_consumer_authority_invalid",
    "signature",
    "The installed consumer authority is invalid.",
  ],
  [
    "native_dependency_consumer_manifest_mismatch",
    "digest",
    "The consumer manifest does not match the installed package.",
  ],
  ["signature_not_verified", "signature", "The package publisher signature is not verified."],
  ["digest_mismatch", "digest", "The artifact digest does not match the approved package."],
  [
    "digest_not_in_signed_artifacts",
    "digest",
    "The artifact digest is not declared by the signed package.",
  ],
  ["consent_required", "consent", "Explicit permission consent is required."],
  [
    "native_dependency_consent_id_required",
    "consent",
    "Explicit native dependency consent is required.",
  ],
  [
    "native_dependency_consent_not_current",
    "consent",
    "Native dependency consent is no longer current.",
  ],
  [
    "native_dependency_consent_digest_mismatch",
    "consent",
    "Native dependency consent does not match the current graph.",
  ],
  [
    "native_dependency_consent_capability_set_mismatch",
    "consent",
    "Native dependency consent does not match the requested capabilities.",
  ],
  ["target_machine_unavailable", "target", "The selected execution machine is unavailable."],
  [
    "target_component_not_found",
    "target",
    "Select a target-machine component from this extension.",
  ],
  [
    "target_deployment_not_found",
    "target",
    "The extension has not been deployed to the selected target.",
  ],
];

/** What follows the prefix comes from the package, and is never shown. */
const PREFIX_RULES: readonly Required<Rule>[] = [
  [
    "The signed package requests unsupported permissions: ",
    "permission-inspection",
    "The signed package requests unsupported permissions.",
  ],
  [
    "Incompatible world '",
    "validation",
    "This package was built for another Zanvo version; the publisher must rebuild it.",
  ],
  [
    "Artifact checksum mismatch. Expected ",
    "digest",
    "The package artifact digest does not match its declared SHA-256.",
  ],
  [
    "native_dependency_consumer_signature_required: ",
    "signature",
    "A valid signed consumer package is required.",
  ],
  ["Manifest could not be read: ", "validation", "The package manifest could not be read."],
];

/**
 * Looks the value up in the two tables and returns null for whatever they do not cover, so a
 * caller needs a fallback sentence of its own. For example, `Manifest could not be read: x`
 * matches no exact rule, then matches a prefix, and yields "The package manifest could not be
 * read." with the category `validation`; the `x` is lost on purpose.
 */
export function diagnose(value: unknown): Diagnostic | null {
  // Values of other types, such as a missing field of a response, end here, so callers can pass
  // what they have without checking it first.
  if (typeof value !== "string" || value.length > MAX_VALUE_LENGTH) return null;
  // Exact keys are compared with case and blanks intact, so `digest_mismatch` followed by a space
  // finds nothing. They go first, but the order within a table matters too: the first match wins,
  // so a new prefix that begins with an existing one must stand before it.
  const rule =
    EXACT_RULES.find(([key]) => value === key) ??
    PREFIX_RULES.find(([prefix]) => value.startsWith(prefix));
  if (!rule) return null;
  // The default makes the key its own text, which suits exact rules because there the key equals
  // the whole value. Prefix rules are typed `Required`, so a bare prefix cannot be shown by
  // leaving out its text.
  const [key, category, text = key] = rule;
  return { text, category };
}
