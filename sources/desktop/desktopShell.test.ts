/*
 * Runs the desktop bridge against a test shell that records commands, plays back prepared answers
 * and sends events. The first tests cover the commands and what happens when the shell is missing
 * or answers badly. The later ones cover saving attachments and the event subscriptions, including
 * their removal. The shell is global state: each test installs its own or deliberately runs
 * without one, and it is removed after every test.
 */
import { setImmediate as flushPromises } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import * as bridge from "./desktopShell";
import { zanvoNativeSubscribeAppWindowNavigation } from "./shellNavigation";
import * as shortcuts from "./shellShortcuts";
import * as surfaces from "./shellSurfaces";
import { installTestShell, removeTestShell } from "./testing/testShell";

// The test of calls outside the shell depends on this, because a shell left over from an earlier
// test would answer them.
afterEach(removeTestShell);

/**
 * Used as a prepared answer, it makes a command fail where a plain value would make it succeed.
 */
const refuse = (): never => {
  throw new Error("refused");
};

test("commands reach the shell with the expected names and arguments", async () => {
  const request = { url: "https://cell.example/v3", method: "GET" } as never;
  const binding = { serverUrl: "https://s", serverIdentity: "i", accountId: "a" };
  const file = { path: "a.ts", workspaceRoot: "/w" };
  const target = {
    accountId: "a",
    serverUrl: "https://s",
    destination: { section: "access" },
  } as const;
  // The table passes this object with an extra `more` field but expects it back without one, which
  // proves that unknown fields aren't forwarded.
  const miniWindow = { enabled: true, ownerAccountId: "a", ownerRuntimeEpoch: 3, summaries: [] };
  // Each row holds a call, the command it must send and the argument, where a missing argument
  // stands for an empty object. In the navigation row the context carries `ready: "no"`, yet true
  // is expected, so the explicit parameter has to win over a field of the same name.
  const calls: [() => Promise<unknown>, command: string, argument?: object][] = [
    [bridge.getZanvoNativeAccountHttpTransport, "get_account_http_transport"],
    [() => bridge.zanvoNativeAccountHttpFetch(request), "account_http_fetch", { request }],
    [() => bridge.zanvoNativeBindDesktopAccount(binding), "bind_desktop_account", binding],
    [bridge.zanvoNativeClearDesktopAccount, "clear_desktop_account"],
    [bridge.zanvoNativeWindowMinimize, "window_minimize"],
    [bridge.zanvoNativeWindowMaximizeToggle, "window_maximize_toggle"],
    [bridge.zanvoNativeWindowClose, "window_close"],
    [bridge.zanvoNativeGetWindowState, "get_window_state"],
    [() => bridge.zanvoNativeWindowShowApp("flow"), "window_show_app", { app: "flow" }],
    [() => bridge.zanvoNativeOpenAppWindow({ app: "qa" }), "open_app_window", { app: "qa" }],
    [bridge.zanvoNativeGetAppWindowContext, "get_app_window_context"],
    [
      () => bridge.zanvoNativeSetAppWindowNavigationReady({ app: "qa", ready: "no" }, true),
      "set_app_window_navigation_ready",
      { app: "qa", ready: true },
    ],
    [() => bridge.zanvoNativeShowMainAt("there"), "show_main_window_at", { request: "there" }],
    [() => bridge.zanvoNativeOpenManager(null), "open_manager_window"],
    [() => bridge.zanvoNativeOpenManager(target), "open_manager_window", { target }],
    [bridge.zanvoNativeActivateWorkflowDesigner, "activate_workflow_designer"],
    [() => bridge.zanvoNativeOpenWorkspaceFile("a.ts", "/w"), "open_workspace_file", file],
    [() => bridge.zanvoNativeRevealWorkspaceFile("a.ts", "/w"), "reveal_workspace_file", file],
    [surfaces.zanvoNativeLipSettings, "lip_settings_get"],
    [() => surfaces.zanvoNativeSetLipSettings({ on: 1 }), "lip_settings_set", { on: 1 }],
    [surfaces.zanvoNativeScreenMatchSettings, "screen_matches_settings_get"],
    [
      () => surfaces.zanvoNativeSetScreenMatchSettings({ on: 1 }),
      "screen_matches_settings_set",
      { on: 1 },
    ],
    [() => surfaces.zanvoNativeLipPublish("s", "v"), "lip_publish", { source: "s", view: "v" }],
    [
      () => surfaces.zanvoNativeLipTakeoverTitle("s1", "T"),
      "lip_takeover_title",
      { sessionId: "s1", title: "T" },
    ],
    [surfaces.zanvoNativeToolsPaletteReady, "tools_palette_ready"],
    [surfaces.zanvoNativeToolsPaletteHide, "tools_palette_hide"],
    [
      () => surfaces.zanvoNativeSyncLiveSessionMiniWindow({ ...miniWindow, more: 1 } as never),
      "sync_live_session_mini_window",
      miniWindow,
    ],
    [surfaces.zanvoNativeHideLiveSessionMiniWindow, "hide_live_session_mini_window"],
    [surfaces.zanvoNativeGetLiveSessionSummaries, "get_live_session_summaries"],
    [() => surfaces.zanvoNativeOpenLiveSession("s1"), "open_live_session", { sessionId: "s1" }],
    [surfaces.zanvoNativeOpenRecorderEntry, "recording_start_open"],
    [surfaces.zanvoNativeClearRecorderEntry, "recording_start_take"],
    [shortcuts.zanvoNativePaletteShortcutStatus, "palette_shortcut_get"],
    [
      () => shortcuts.zanvoNativeSetPaletteShortcut("Alt+P"),
      "palette_shortcut_set",
      { accelerator: "Alt+P" },
    ],
  ];

  const shell = installTestShell({
    get_account_http_transport: null,
    account_http_fetch: { status: 204, headers: [], bodyBase64: "" },
  });
  // The calls run one at a time, so that the recorded order matches the order of the table.
  for (const [call] of calls) await call();
  // The whole list is compared, so a call that sends an additional command fails the test too.
  expect(shell.commands).toEqual(calls.map(([, command, argument = {}]) => [command, argument]));
});

test("outside the shell, calls with a fallback return it and the others reject", async () => {
  // No shell is installed in this test. Queries resolve to a neutral value that callers can handle
  // in a browser, while closing a window or subscribing to commands rejects.
  expect(bridge.isDesktopShell()).toBe(false);
  expect(await bridge.getZanvoNativePlatform()).toBe("browser");
  expect(await bridge.zanvoNativeConfiguredLocalCellIdentity()).toBeNull();
  expect(await bridge.zanvoNativeBundledBackendStarting()).toBe(false);
  expect(await bridge.zanvoNativeCanSaveAttachment()).toBe(false);
  expect(await bridge.zanvoNativeIsMainWindow()).toBe(false);
  expect(await surfaces.zanvoNativeLipSettings()).toBeNull();
  expect(await surfaces.zanvoNativeScreenMatchSettings()).toBeNull();
  expect(await surfaces.zanvoNativeLipPublish("s", "v")).toBeUndefined();
  expect(await shortcuts.zanvoNativePaletteShortcutStatus()).toBeNull();
  expect(shortcuts.zanvoNativePaletteShortcutPort()).toBeNull();
  expect(shortcuts.zanvoNativeRecordingHotkeysPort()).toBeNull();
  expect(shortcuts.zanvoNativeCaptureShortcutPort("area")).toBeNull();

  await expect(bridge.zanvoNativeWindowClose()).rejects.toThrow("desktop app");
  await expect(surfaces.zanvoNativeSubscribeLipCommands(() => undefined)).rejects.toThrow();
});

test("malformed or failed shell responses fall back to the default", async () => {
  const cell = { apiOrigin: "https://cell", hostInstanceId: "h1" };
  // The answers stay mutable after installation, so one shell serves all the cases below.
  const { answers } = installTestShell();
  // Gives the same raw answer to four different commands. Each expected row then shows which
  // readers accept that value and which fall back to their default.
  const readWith = async (result: unknown) => {
    answers.get_host_platform = result;
    answers.get_configured_local_cell_identity = result;
    answers.get_bundled_backend_start = result;
    answers.attachment_save_available = result;
    return [
      await bridge.getZanvoNativePlatform(),
      await bridge.zanvoNativeConfiguredLocalCellIdentity(),
      await bridge.zanvoNativeBundledBackendStarting(),
      await bridge.zanvoNativeCanSaveAttachment(),
    ];
  };
  expect(await readWith("macos")).toEqual(["macos", null, false, false]);
  expect(await readWith("starting")).toEqual(["unknown", null, true, false]);
  expect(await readWith(true)).toEqual(["unknown", null, false, true]);
  // The extra `port` is dropped from the identity, since the result has to equal `cell` exactly.
  expect(await readWith({ ...cell, port: 1 })).toEqual(["unknown", cell, false, false]);
  // One field of the wrong type discards the whole identity; no partial one is returned.
  expect(await readWith({ ...cell, hostInstanceId: 1 })).toEqual(["unknown", null, false, false]);
  expect(await readWith(refuse)).toEqual(["unknown", null, false, false]);
});

test("the main window is identified by its label", async () => {
  // The second argument is the label of the current window. Only "main" counts as the main window.
  installTestShell({}, "main");
  expect(await bridge.zanvoNativeIsMainWindow()).toBe(true);
  installTestShell({}, "manager");
  expect(await bridge.zanvoNativeIsMainWindow()).toBe(false);
});

test("an attachment is saved only if it is still wanted and not too large", async () => {
  const save = bridge.zanvoNativeSaveAttachment;
  await expect(save("a.txt", new Uint8Array(2))).rejects.toThrow(
    "Native artifact saving is unavailable in this host.",
  );
  // There is still no shell here, yet the call resolves to false where the previous one rejected.
  // An unwanted save is therefore dropped before the shell is looked for.
  expect(await save("a.txt", new Uint8Array(2), () => false)).toBe(false);

  const shell = installTestShell({ save_attachment_file: "saved" });
  // 25 × 1024 × 1024 bytes, exactly the limit. This size is still saved, and one byte more is
  // refused.
  const largest = new Uint8Array(26_214_400);
  await expect(save("a.txt", new Uint8Array(largest.length + 1))).rejects.toThrow(
    "Attachment saving is limited to 25 MiB.",
  );
  expect(await save("large.bin", largest)).toBe("saved");
  // The bytes 1 and 2 become "AQI=" in base64, and the fourth argument arrives as
  // `imageEditorDestination`.
  expect(await save("a.txt", Uint8Array.of(1, 2), undefined, "editor")).toBe("saved");
  expect(shell.commands.at(-1)).toEqual([
    "save_attachment_file",
    { fileName: "a.txt", contentBase64: "AQI=", imageEditorDestination: "editor" },
  ]);

  // The callback answers true the first time and false the second. The save must ask again before
  // it calls the shell: it returns false, and the count stays at the two successful saves above.
  const answers = [true, false];
  expect(await save("a.txt", new Uint8Array(2), () => answers.shift() ?? false)).toBe(false);
  expect(shell.commands).toHaveLength(2);
});

test("each recorder entry is taken once, including one from before the subscription", async () => {
  // Stands for an entry that waits in the shell. Taking it clears the flag, so a second take
  // returns false until the test sets it again.
  let waiting = true;
  const shell = installTestShell({
    recording_start_take: () => {
      const taken = waiting;
      waiting = false;
      return taken;
    },
  });
  let opened = 0;
  const end = await surfaces.zanvoNativeSubscribeRecorderEntry(() => {
    opened += 1;
  });
  // `count` is the total number of commands so far, not the number of new ones. The flush
  // afterwards lets the bridge handle the answer to the last take; without it, `opened` could be
  // read too early.
  const afterTakes = async (count: number): Promise<void> => {
    await vi.waitFor(() => expect(shell.commands).toHaveLength(count));
    await flushPromises();
  };
  // No event has been sent yet. Subscribing alone takes the entry that was already waiting and
  // reports it.
  await afterTakes(1);
  expect(opened).toBe(1);

  // The event only prompts another take. Nothing is waiting now, so the take returns false and the
  // listener isn't called.
  shell.send("recording-start-open");
  await afterTakes(2);
  expect(opened).toBe(1);

  waiting = true;
  shell.send("recording-start-open");
  await afterTakes(3);
  expect(opened).toBe(2);

  // The subscription ends while a take is under way. The command still goes out as the fourth, but
  // its answer must not reach the listener any more.
  waiting = true;
  shell.send("recording-start-open");
  end();
  await afterTakes(4);
  expect(opened).toBe(2);
  expect(shell.listeners()).toBe(0);
});

test("events with a malformed payload are dropped", async () => {
  const shell = installTestShell();
  const payloads: unknown[] = [];
  const listener = (value: unknown) => payloads.push(value);
  await surfaces.zanvoNativeSubscribeLiveSessionOpen(listener);
  await surfaces.zanvoNativeSubscribeLiveSessionSummaries(listener);
  await surfaces.zanvoNativeSubscribeLipTakeoverSessions(listener);
  // Every payload goes to all three events, and of these fifteen deliveries only three may get
  // through. Blank text and null are dropped, the spaces around " s1 " are kept, and "s2" is
  // unwrapped from its object.
  for (const payload of ["  ", " s1 ", ["summary"], { sessionId: "s2" }, null]) {
    shell.send("live-session-open", payload);
    shell.send("live-session-summaries", payload);
    shell.send("lip:takeover-session", payload);
  }
  expect(payloads).toEqual([" s1 ", ["summary"], "s2"]);
});

// Each row names the event, its subscribe function and what the listener should receive. The first
// two pass on the bare payload. The other two hand over an event object that contains it.
test.each<[string, (listener: (value: unknown) => void) => Promise<() => void>, unknown]>([
  ["lip:command", surfaces.zanvoNativeSubscribeLipCommands, "sent"],
  ["zanvo-app-window-navigate", zanvoNativeSubscribeAppWindowNavigation, "sent"],
  [
    "suite-manager-open-requested",
    surfaces.zanvoNativeSubscribeManagerOpenRequested,
    expect.objectContaining({ payload: "sent" }),
  ],
  [
    "suite-designer-open-requested",
    surfaces.zanvoNativeSubscribeWorkflowDesignerOpenRequested,
    expect.objectContaining({ payload: "sent" }),
  ],
])("%s reaches its listener until it unsubscribes", async (event, subscribe, expected) => {
  const shell = installTestShell();
  const listener = vi.fn();
  const end = await subscribe(listener);
  shell.send(event, "sent", "main");
  // Exactly one call with exactly one argument is allowed, so a duplicate delivery fails as well.
  expect(listener.mock.calls).toEqual([[expected]]);
  end();
  // Removal may finish after `end` has returned, hence the wait.
  await vi.waitFor(() => expect(shell.listeners()).toBe(0));
});

test("the tools palette's two events reach their own listeners, which are removed together", async () => {
  const shell = installTestShell();
  const [onShow, onHidden] = [vi.fn(), vi.fn()];
  const end = await surfaces.zanvoNativeSubscribeToolsPalette(onShow, onHidden);
  shell.send("tools-palette:show");
  // Both counts are checked after each event, which would reveal listeners that are swapped or
  // called for both.
  expect([onShow.mock.calls.length, onHidden.mock.calls.length]).toEqual([1, 0]);
  shell.send("tools-palette:hidden");
  expect([onShow.mock.calls.length, onHidden.mock.calls.length]).toEqual([1, 1]);
  end();
  // Reaches zero only if the single returned function removes both listeners.
  await vi.waitFor(() => expect(shell.listeners()).toBe(0));
});
