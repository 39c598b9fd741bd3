/*
 * Renders the two dropdowns with which a person picks where a backup lives: first the kind of
 * target, then the connected account of a cloud provider. Both are controlled components, so the
 * parent holds the chosen value and passes it back in. The account choice also covers the states
 * in which there is nothing to choose, and links to the page where accounts are connected or
 * signed in again.
 */
import { Dropdown } from "@zanvo/zoda/ui/controls/menus/dropdownControls";
import { EmptyLine, TextAction } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import {
  type BackupTargetKind,
  type CloudStorageProvider,
  storageProviderLabel,
} from "./backupTargets";
import { needsSignIn, type StorageConnection, storageConnectionLabel } from "./storageConnections";

const TARGET_OPTIONS = [
  { id: "folder", label: "Local folder" },
  { id: "onedrive", label: storageProviderLabel.onedrive },
  { id: "dropbox", label: storageProviderLabel.dropbox },
  { id: "s3", label: "S3-compatible storage" },
] as const;

const CONNECTED_SERVICES_PATH = "/manager/connected-services";
const SIGN_IN_AGAIN = "Sign in again";

export interface BackupTargetChoiceProps {
  readonly value: BackupTargetKind;
  readonly onChange: (kind: BackupTargetKind) => void;
  readonly disabled?: boolean;
  readonly allowOAuth?: boolean;
  readonly allowS3?: boolean;
  readonly testID?: string;
}

export function BackupTargetChoice({
  onChange,
  allowOAuth = true,
  allowS3 = true,
  ...dropdown
}: BackupTargetChoiceProps): ReactElement {
  // The local folder has no switch and so remains when both flags are false. `allowOAuth` governs
  // OneDrive and Dropbox together.
  const options = TARGET_OPTIONS.filter(
    ({ id }) => id === "folder" || (id === "s3" ? allowS3 : allowOAuth),
  );
  // Finding the id among the offered options narrows a plain string to a target kind, and ignores
  // an id that the flags have filtered out.
  const choose = (chosenId: string): void => {
    const chosen = options.find(({ id }) => id === chosenId);
    if (chosen) onChange(chosen.id);
  };
  return <Dropdown {...dropdown} label="Backup target" options={options} onChange={choose} />;
}

export interface BackupStorageConnectionChoiceProps {
  readonly provider: CloudStorageProvider;
  readonly connections: readonly StorageConnection[];
  readonly value: string;
  readonly onChange: (connectionId: string) => void;
  readonly disabled?: boolean;
  readonly loading?: boolean;
  readonly failed?: boolean;
  readonly testID?: string;
}

export function BackupStorageConnectionChoice({
  provider,
  connections,
  loading = false,
  failed = false,
  ...dropdown
}: BackupStorageConnectionChoiceProps): ReactElement {
  const providerLabel = storageProviderLabel[provider];
  const accounts = connections.filter((connection) => connection.provider === provider);
  // Only the selected account turns the action below into a new sign-in. Another account with an
  // error is merely marked in its option's description.
  const expired = accounts.find((account) => account.id === dropdown.value && needsSignIn(account));
  // Encoding keeps an id with characters such as & or # within the one query parameter.
  const settingsPath = expired
    ? `${CONNECTED_SERVICES_PATH}?connection=${encodeURIComponent(expired.id)}`
    : CONNECTED_SERVICES_PATH;
  // Shown only when loading has ended and no account matches the provider, so a failed load is not
  // mistaken for an empty inventory.
  const whenLoaded = failed
    ? "Connected accounts could not be loaded."
    : `Connect a ${providerLabel} account to continue.`;
  return (
    <View style={styles.choice}>
      {accounts.length > 0 ? (
        <Dropdown
          {...dropdown}
          label={`${providerLabel} account`}
          placeholder="Choose a connected account"
          options={accounts.map((account) => ({
            id: account.id,
            label: storageConnectionLabel(account),
            description: needsSignIn(account) ? SIGN_IN_AGAIN : undefined,
          }))}
        />
      ) : (
        <EmptyLine>{loading ? "Loading connected accounts…" : whenLoaded}</EmptyLine>
      )}
      {!loading && !failed && (
        <TextAction
          label={expired ? SIGN_IN_AGAIN : "Open Connected services"}
          disabled={dropdown.disabled}
          onPress={() => void openCanonicalAppDeepLink(settingsPath)}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ choice: { gap: SPACING.sm } });
