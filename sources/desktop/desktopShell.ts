/**
 * Wrappers for the desktop shell's commands. Results typed `unknown` are passed through
 * unvalidated. Outside the shell a command rejects, unless its comment says otherwise.
 */
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { requireValid } from "@zanvo/zoda/lib/schemas";
import { invokeShell, loadDesktopShell } from "@zanvo/zoda/platform/desktopShell";
import { hasDesktopShell } from "@zanvo/zoda/platform/target";
import * as v from "valibot";
import { isProductAvailable } from "./productPolicy";

export {
  hasDesktopShell as isDesktopShell,
  hasDesktopShell as isTauriDesktop,
  hasDesktopShell as isZanvoNativeAvailable,
} from "@zanvo/zoda/platform/target";

const SHELL_PLATFORMS = ["windows", "macos", "linux", "android", "ios"] as const;
/**
 * The limit counts raw bytes, before encoding. 25 MiB is 26,214,400 bytes, which base64 turns into
 * 34,952,536 characters, so the text handed to the shell is about a third larger than this number.
 */
const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;

/**
 * The last two values never come from the shell as such: the client uses them for running outside
 * the shell and for an answer that is not in the list.
 */
export type ZanvoNativePlatform = (typeof SHELL_PLATFORMS)[number] | "browser" | "unknown";

/** "browser" outside the shell. */
export async function getZanvoNativePlatform(): Promise<ZanvoNativePlatform> {
  if (!hasDesktopShell()) return "browser";
  const result = await tryInvokeShell("get_host_platform");
  // Searching the list narrows the unvalidated answer to the union without a cast. A failed
  // command gives undefined, which matches no entry, so it ends as "unknown" just like a name that
  // is not listed.
  return SHELL_PLATFORMS.find((platform) => platform === result) ?? "unknown";
}

/**
 * "unknown" counts as unsupported, so a failed platform query turns sandboxed extensions off
 * rather than on.
 */
export function supportsSandboxedWebExtensionPlatform(platform: ZanvoNativePlatform): boolean {
  return platform === "browser" || platform === "windows" || platform === "macos";
}

/** A no-op: the shell has no title bar that could show the notice. */
export function notifyEmbeddedTitlebar(_notice: unknown): void {}

// Account and local cell

const configuredLocalCellIdentity = v.object({ apiOrigin: v.string(), hostInstanceId: v.string() });

/** The local cell that the desktop app is configured to serve. */
export type ConfiguredLocalCellIdentity = v.InferOutput<typeof configuredLocalCellIdentity>;

/** Null outside the shell, or if the shell reports no cell. */
export async function zanvoNativeConfiguredLocalCellIdentity(): Promise<ConfiguredLocalCellIdentity | null> {
  if (!hasDesktopShell()) return null;
  const result = v.safeParse(
    configuredLocalCellIdentity,
    await tryInvokeShell("get_configured_local_cell_identity"),
  );
  // A rejected command arrives here as undefined and fails the object schema, so it ends as null
  // in the same way as a malformed answer. Callers cannot tell these cases from a shell without a
  // cell.
  return result.success ? result.output : null;
}

/** False outside the shell. */
export async function zanvoNativeBundledBackendStarting(): Promise<boolean> {
  // False means only that no start was reported. It covers a failed command and any other state,
  // so it must not be read as proof that the backend is up.
  return hasDesktopShell() && (await tryInvokeShell("get_bundled_backend_start")) === "starting";
}

/**
 * The loose schema checks the origin and keeps whatever other fields the shell sends, so that they
 * reach the caller.
 */
const accountHttpTransport = v.looseObject({ origin: v.string() });

export type NativeAccountHttpTransport = Readonly<v.InferOutput<typeof accountHttpTransport>>;

export interface NativeAccountHttpRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: readonly (readonly [name: string, value: string])[];
  readonly bodyBase64: string | null;
  readonly credentials: "omit" | "include";
}

/**
 * The body must be a string even when it is empty, whereas a request may carry null. Additional
 * fields are kept.
 */
const accountHttpResult = v.looseObject({
  status: v.number(),
  headers: v.array(v.tuple([v.string(), v.string()])),
  bodyBase64: v.string(),
});

export type NativeAccountHttpResult = Readonly<v.InferOutput<typeof accountHttpResult>>;

/**
 * Null is a valid answer here and passes the schema. Unlike the local cell query, a rejected
 * command is not turned into null but reaches the caller as a rejection.
 */
export async function getZanvoNativeAccountHttpTransport(): Promise<NativeAccountHttpTransport | null> {
  return requireValid(
    v.nullable(accountHttpTransport),
    await invokeShell("get_account_http_transport"),
    "The desktop app described its account connection in an unknown form.",
  );
}

/**
 * The status is only checked to be a number, so an answer with status 500 resolves just like one
 * with 200. Callers have to look at the status themselves.
 */
export async function zanvoNativeAccountHttpFetch(
  request: NativeAccountHttpRequest,
): Promise<NativeAccountHttpResult> {
  return requireValid(
    accountHttpResult,
    await invokeShell("account_http_fetch", { request }),
    "The desktop app passed on an invalid account response.",
  );
}

/** The account that is unlocked in the main window. */
export interface DesktopAccountBinding {
  readonly serverUrl: string;
  readonly serverIdentity: string;
  readonly accountId: string;
}

export async function zanvoNativeBindDesktopAccount(binding: DesktopAccountBinding): Promise<void> {
  // The spread makes the three fields the command's own arguments, instead of nesting them under
  // one name as the account fetch does with its request.
  await invokeShell("bind_desktop_account", { ...binding });
}

/** The install receipts that the shell still considers pending. The caller validates them. */
export function zanvoNativeListPendingProductInstallReceiptIds(): Promise<unknown> {
  return invokeShell("list_pending_product_install_receipt_ids");
}

export async function zanvoNativeClearDesktopAccount(): Promise<void> {
  await invokeShell("clear_desktop_account");
}

// Windows

/** False outside the shell. */
export async function zanvoNativeIsMainWindow(): Promise<boolean> {
  // The shell module is loaded only after the check, so a browser never loads it. Inside the
  // shell, a failure to load it rejects instead of giving false.
  return hasDesktopShell() && (await loadDesktopShell()).currentWindow().label === "main";
}

export async function zanvoNativeWindowMinimize(): Promise<void> {
  await invokeShell("window_minimize");
}

export async function zanvoNativeWindowMaximizeToggle(): Promise<{ readonly maximized: boolean }> {
  // The answer is coerced, so a shell that returns nothing is reported as not maximized.
  return { maximized: Boolean(await invokeShell("window_maximize_toggle")) };
}

export async function zanvoNativeWindowClose(): Promise<void> {
  await invokeShell("window_close");
}

export function zanvoNativeGetWindowState(): Promise<unknown> {
  return invokeShell("get_window_state");
}

export async function zanvoNativeWindowShowApp(app: unknown): Promise<void> {
  await invokeShell("window_show_app", { app });
}

export async function zanvoNativeOpenAppWindow(request: UnknownRecord): Promise<void> {
  // The fields of the request are themselves the command's arguments, so their names must be the
  // ones the shell expects.
  await invokeShell("open_app_window", request);
}

export function zanvoNativeGetAppWindowContext(): Promise<unknown> {
  return invokeShell("get_app_window_context");
}

export async function zanvoNativeSetAppWindowNavigationReady(
  context: UnknownRecord,
  ready: boolean,
): Promise<void> {
  // The flag comes after the spread and therefore wins over a field named "ready" in the context.
  await invokeShell("set_app_window_navigation_ready", { ...context, ready });
}

export async function zanvoNativeShowMainAt(request: unknown): Promise<void> {
  await invokeShell("show_main_window_at", { request });
}

export interface ManagerNavigationTarget {
  readonly accountId: string;
  readonly serverUrl: string;
  readonly destination: { readonly section: "system" | "access"; readonly view?: string };
  /** Any other fields from the sender are passed along unchanged. */
  readonly [field: string]: unknown;
}

/** Opens the manager window, without a particular destination when no target is given. */
export async function zanvoNativeOpenManager(
  target?: ManagerNavigationTarget | null,
): Promise<void> {
  // Null and undefined both lead to a call without arguments, so the shell never receives a target
  // of null from here.
  await invokeShell("open_manager_window", target ? { target } : undefined);
}

export async function zanvoNativeActivateWorkflowDesigner(): Promise<void> {
  // The check runs before the shell is called, so a build or phone host without Flow sends no
  // command. As the function is async, callers see a rejected promise, not a synchronous throw.
  if (!isProductAvailable("flow")) throw new Error("Flow is unavailable in this release.");
  await invokeShell("activate_workflow_designer");
}

// Files

export async function zanvoNativeOpenWorkspaceFile(
  path: string,
  workspaceRoot: string,
): Promise<void> {
  await invokeShell("open_workspace_file", { path, workspaceRoot });
}

export async function zanvoNativeRevealWorkspaceFile(
  path: string,
  workspaceRoot: string,
): Promise<void> {
  await invokeShell("reveal_workspace_file", { path, workspaceRoot });
}

/** False outside the shell. */
export async function zanvoNativeCanSaveAttachment(): Promise<boolean> {
  // Only the exact value true enables saving. A failed command gives undefined and so counts as
  // unavailable.
  return hasDesktopShell() && (await tryInvokeShell("attachment_save_available")) === true;
}

/** Resolves to false, without saving, if `stillWanted` turns false before the shell is called. */
export async function zanvoNativeSaveAttachment(
  fileName: string,
  bytes: Uint8Array,
  stillWanted: () => boolean = () => true,
  imageEditorDestination?: unknown,
): Promise<unknown> {
  // This check comes first so that an abandoned save ends quietly with false, even outside the
  // shell or with too many bytes, where the next checks would throw.
  if (!stillWanted()) return false;
  if (!hasDesktopShell()) {
    throw new Error("Native artifact saving is unavailable in this host.");
  }
  // The size is checked before encoding, so that oversized data is never copied into a base64
  // string. Exactly 26,214,400 bytes still pass.
  if (bytes.length > MAX_ATTACHMENT_BYTES) {
    throw new Error("Attachment saving is limited to 25 MiB.");
  }
  const contentBase64 = encodeBase64(bytes);
  const shell = await loadDesktopShell();
  // Loading the shell module is asynchronous, so the wish to save can lapse in the meantime.
  // Nothing is awaited between this check and the command; once the command is sent, `stillWanted`
  // is no longer consulted.
  if (!stillWanted()) return false;
  return shell.invoke("save_attachment_file", { fileName, contentBase64, imageEditorDestination });
}

/**
 * Turns a rejected command into undefined, for queries that have a sensible fallback. The error is
 * dropped without a log entry, so commands whose failure the caller must learn of go through
 * `invokeShell` directly.
 */
async function tryInvokeShell(command: string): Promise<unknown> {
  try {
    return await invokeShell(command);
  } catch {
    return undefined;
  }
}
