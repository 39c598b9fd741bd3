/*
 * Draws the inputs for an S3 target and for its pair of static keys. Neither component has state
 * of its own: an edit sends the parent a complete new object, copied from the current one with one
 * field replaced, and shows up once the parent passes that object back. Text is handed on as
 * typed, spaces included, so trimming is left to whoever builds the request.
 */
import { Dropdown } from "@zanvo/zoda/ui/controls/menus/dropdownControls";
import { Toggle } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import type { S3BackupTarget, S3StaticKey } from "./backupTargets";
import { VerbatimField } from "./verbatimField";

/**
 * The KMS choice and its key ID share the one `encryption` string: "sse-kms:abc" selects SSE-KMS
 * and shows "abc" as the key.
 */
const KMS_PREFIX = "sse-kms:";
/**
 * The dropdown works with `id`, while `encryption` is what goes into the target. Choosing SSE-KMS
 * stores the bare prefix, which brings up an empty key field.
 */
const ENCRYPTION_OPTIONS = [
  { id: "none", label: "Provider default", encryption: null },
  { id: "sse-s3", label: "SSE-S3", encryption: "sse-s3" },
  { id: "sse-kms", label: "SSE-KMS", encryption: KMS_PREFIX },
];

export interface S3BackupTargetFieldsProps {
  readonly target: S3BackupTarget;
  readonly onChange: (target: S3BackupTarget) => void;
  /**
   * While this is off, encryption and storage class are hidden but not lost, because each edit
   * copies the whole target.
   */
  readonly disabled?: boolean;
  /** Adds the settings that matter only when backups are written. */
  readonly writeOptions?: boolean;
  /**
   * The prefix for the test IDs of the individual inputs, for example `-bucket`.
   */
  readonly testID: string;
}

export function S3BackupTargetFields({
  target,
  onChange,
  disabled = false,
  writeOptions = false,
  testID,
}: S3BackupTargetFieldsProps): ReactElement {
  // Builds the props that the plain text fields share. An absent or null value is shown as "", and
  // clearing a field stores "" rather than null; `normalizedS3Target` turns blank optional ones
  // into null later.
  const text = (name: "bucket" | "region" | "endpoint" | "prefix" | "storageClass") => ({
    value: target[name] ?? "",
    onChangeText: (value: string) => onChange({ ...target, [name]: value }),
    editable: !disabled,
  });
  const encryption = target.encryption ?? "";
  // A prefix test, not an equality test, so the key field stays visible while its text is empty.
  const usesKms = encryption.startsWith(KMS_PREFIX);
  // A value that is neither "sse-s3" nor a KMS one is displayed as the provider default, yet it
  // remains in the target until another option is chosen.
  const withoutKms = encryption === "sse-s3" ? "sse-s3" : "none";
  return (
    <View style={styles.fields}>
      <View style={styles.row}>
        <VerbatimField
          label="S3 bucket"
          testID={`${testID}-bucket`}
          containerStyle={styles.bucket}
          {...text("bucket")}
        />
        <VerbatimField
          label="Signing region"
          testID={`${testID}-region`}
          containerStyle={styles.region}
          {...text("region")}
        />
      </View>
      <VerbatimField
        label="S3 endpoint (optional)"
        placeholder="Use the AWS regional endpoint"
        testID={`${testID}-endpoint`}
        {...text("endpoint")}
      />
      <VerbatimField
        label="Object prefix (optional)"
        testID={`${testID}-prefix`}
        {...text("prefix")}
      />
      <Toggle
        label="Use path-style addressing"
        testID={`${testID}-path-style`}
        value={target.forcePathStyle}
        disabled={disabled}
        onChange={(forcePathStyle) => onChange({ ...target, forcePathStyle })}
      />
      {writeOptions && (
        <>
          <Dropdown
            label="Server-side encryption"
            testID={`${testID}-encryption`}
            options={ENCRYPTION_OPTIONS}
            value={usesKms ? "sse-kms" : withoutKms}
            disabled={disabled}
            onChange={(chosen) =>
              onChange({
                ...target,
                encryption: ENCRYPTION_OPTIONS.find(({ id }) => id === chosen)?.encryption,
              })
            }
          />
          {usesKms && (
            <VerbatimField
              label="KMS key ID"
              testID={`${testID}-kms`}
              value={encryption.slice(KMS_PREFIX.length)}
              editable={!disabled}
              onChangeText={(keyId) => onChange({ ...target, encryption: `${KMS_PREFIX}${keyId}` })}
            />
          )}
          <VerbatimField
            label="Storage class (optional)"
            testID={`${testID}-storage-class`}
            {...text("storageClass")}
          />
        </>
      )}
    </View>
  );
}

export interface S3StaticKeyFieldsProps {
  readonly value: S3StaticKey;
  readonly onChange: (value: S3StaticKey) => void;
  readonly disabled?: boolean;
  readonly testID: string;
}

export function S3StaticKeyFields({
  value,
  onChange,
  disabled = false,
  testID,
}: S3StaticKeyFieldsProps): ReactElement {
  // Both keys follow the same pattern as the target's text fields; typing an access key ID leaves
  // the secret as it was.
  const text = (name: keyof S3StaticKey) => ({
    value: value[name],
    onChangeText: (typed: string) => onChange({ ...value, [name]: typed }),
    editable: !disabled,
    containerStyle: styles.key,
  });
  return (
    <View style={styles.row}>
      <VerbatimField
        label="Access key ID"
        testID={`${testID}-access-key`}
        {...text("accessKeyId")}
      />
      <VerbatimField
        secureTextEntry
        label="Secret access key"
        testID={`${testID}-secret-key`}
        {...text("secretAccessKey")}
      />
    </View>
  );
}

/**
 * The bucket gets twice the region's share of the row. When 160 plus 120 and the gap no longer
 * fit, the region wraps onto a line of its own.
 */
const styles = StyleSheet.create({
  fields: { gap: SPACING.md },
  row: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.md },
  bucket: { flex: 2, minWidth: 160 },
  region: { flex: 1, minWidth: 120 },
  key: { flex: 1, minWidth: 140 },
});
