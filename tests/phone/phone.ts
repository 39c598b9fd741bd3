import { readdirSync, readFileSync } from "node:fs";
import { WebSocket } from "ws";
import { createHybridObjects, installSodium } from "./cryptoModules";
import { createExpo, type PhoneStorage } from "./expoModules";
import { createNativeViews, measurements, type NativeViews } from "./nativeViews";
import { createNotificationModules, type Shade } from "./notificationModules";
import { createRealm, type Realm } from "./realm";
import { createWebrtcModule } from "./webrtcModule";

/**
 * Runs the phone's real bundle and libraries, with their native modules faked in Node. Unlike a
 * browser test, this shows that the native form of every facility loads and works.
 */
export interface Phone extends Pick<NativeViews, "texts" | "hasView" | "press" | "fill"> {
  /**
   * The app's uncaught errors and its warnings, also from before a restart. A test removes those that
   * it expects, and fails on the rest.
   */
  readonly failures: string[];
  /** Resolves when the app has ended in order to restart into a downloaded mobile UI. */
  readonly restarted: Promise<void>;
  readonly shade: Shade;
  openLink(link: string): void;
  setAppState(state: "active" | "background"): void;
  /** Presses a button of the native alert dialog. */
  answer(label: string): void;
  end(): void;
}

interface Dialog {
  readonly buttonPositive?: string;
}

/** The JavaScript modules that the native side calls. */
interface Callable {
  emit(event: string, payload: object): void;
  runApplication(name: string, parameters: object): void;
}

/** The lowest of React Native's log levels that reports a problem. */
const WARNING = 2;

const BUNDLE = "build/phone-in-node/_expo/static/js/android";

/** Runs the mobile UI that the update engine has cached, or else the installed app. */
export async function startPhone(
  storage: PhoneStorage,
  launchLink: string | null = null,
): Promise<Phone> {
  const script = (await storage.engine.launch()) ?? readInstalledScript();
  const realm = createRealm();
  const { globals } = realm;
  const { failures } = storage;
  const onFailure = (message: string): void => void failures.push(message);
  const views = createNativeViews(realm, onFailure);
  const callables: Record<string, () => Callable> = {};
  let isRunning = true;
  const end = (): void => {
    isRunning = false;
  };
  /** The sockets of an app that has ended stay open for a while. */
  const emit = (event: string, payload: object): void => {
    if (isRunning) callables.RCTDeviceEventEmitter?.().emit(event, realm.object(payload));
  };
  const hybridObjects = createHybridObjects(realm);
  const notifications = createNotificationModules(realm);
  const openLink = (url: string): void => emit("url", { url });
  let dialog = (_label: string): void => {
    throw new Error("The device asks nothing.");
  };
  const modules = createModules(emit, realm, {
    onFailure,
    onDialog(buttons, press) {
      dialog = (label) => press("clicked", label === buttons.buttonPositive ? "yes" : "no");
    },
  });
  const findModule = (name: string): object | null => modules[name] ?? null;

  /** The app expects numeric timer ids, and its timers must not fire after it has ended. */
  const timer =
    (set: typeof setTimeout | typeof setInterval) =>
    (work: (...values: unknown[]) => void, milliseconds?: number, ...values: unknown[]): number =>
      Number(set(() => isRunning && work(...values), milliseconds));
  const restarted = new Promise<void>((resolve) => {
    storage.restart = () => {
      end();
      resolve();
    };
  });

  await installSodium(realm);
  Object.assign(globals, {
    global: globals,
    window: globals,
    self: globals,
    console,
    performance,
    setTimeout: timer(setTimeout),
    clearTimeout,
    setInterval: timer(setInterval),
    clearInterval,
    setImmediate: timer(setTimeout),
    clearImmediate: clearTimeout,
    queueMicrotask,
    requestAnimationFrame: (draw: (time: number) => void) =>
      timer(setTimeout)(() => draw(Date.now()), 16),
    cancelAnimationFrame: clearTimeout,
    TextEncoder: class {
      encode = (text = ""): Uint8Array => realm.bytes(Buffer.from(text));
    },
    RN$Bridgeless: true,
    RN$enableMicrotasksInReactNative: true,
    // Libraries that ask here whether their native views exist are told that they do.
    RN$LegacyInterop_UIManager_getConstants: () => realm.object({}),
    RN$LegacyInterop_UIManager_getConstantsForViewManager: () => realm.object({}),
    RN$registerCallableModule(name: string, find: () => Callable) {
      callables[name] = find;
    },
    __turboModuleProxy: findModule,
    nativeModuleProxy: new Proxy({}, { get: (_, name) => findModule(String(name)) }),
    nativeFabricUIManager: createInertModule(views.manager, () => null),
    nativeLoggingHook(message: string, level: number) {
      if (level >= WARNING) onFailure(message);
    },
    NitroModulesProxy: {
      version: versionOf("react-native-nitro-modules"),
      createHybridObject: (name: string) => hybridObjects[name]?.(),
    },
    __workletsModuleProxy: createInertModule({}, () => realm.object({ __serializableRef: true })),
    __reanimatedModuleProxy: createInertModule({}, () => false),
    _WORKLETS_VERSION_CPP: versionOf("react-native-worklets"),
    _REANIMATED_VERSION_CPP: versionOf("react-native-reanimated"),
    expo: createExpo(realm, storage, { launchLink, openLink }, notifications.modules),
  });

  realm.run(script, "phone.js");
  callables.AppRegistry?.().runApplication("main", { rootTag: 1, initialProps: {}, fabric: true });
  return {
    ...views,
    failures,
    restarted,
    shade: notifications.shade,
    openLink,
    setAppState: (state) => emit("appStateDidChange", { app_state: state }),
    answer: (label) => dialog(label),
    end,
  };
}

function readInstalledScript(): string {
  const file = readdirSync(BUNDLE).find((name) => name.endsWith(".js"));
  return readFileSync(`${BUNDLE}/${file}`, "utf8");
}

type PressButton = (action: string, button: string) => void;

interface ModuleListeners {
  readonly onFailure: (message: string) => void;
  readonly onDialog: (buttons: Dialog, press: PressButton) => void;
}

/** Libraries reject a native module whose version differs from their own. */
function versionOf(library: string): string {
  return JSON.parse(readFileSync(`node_modules/${library}/package.json`, "utf8")).version;
}

/** The native modules of React Native and of the libraries built on its module system. */
function createModules(
  emit: (event: string, payload: object) => void,
  { buffer, object }: Realm,
  { onFailure, onDialog }: ModuleListeners,
): Readonly<Record<string, object>> {
  const sockets = new Map<number, WebSocket>();
  const screen = { width: 390, height: 844, scale: 3, fontScale: 1 };
  const constants: Readonly<Record<string, object>> = {
    PlatformConstants: { Version: 35, reactNativeVersion: { major: 0, minor: 86, patch: 3 } },
    DeviceInfo: { Dimensions: { window: screen, screen } },
    SourceCode: { scriptURL: "file:///app/index.android.bundle" },
    I18nManager: { isRTL: false },
    StatusBarManager: { HEIGHT: 24 },
    AppState: { initialAppState: "active" },
  };
  const modules: Record<string, object> = {
    Libsodium: { install: () => undefined },
    QuickBase64: {
      base64ToArrayBuffer: (text: string) => buffer(Buffer.from(text, "base64")),
      base64FromArrayBuffer: (bytes: ArrayBuffer, urlSafe: boolean) =>
        Buffer.from(new Uint8Array(bytes)).toString(urlSafe ? "base64url" : "base64"),
    },
    ExceptionsManager: {
      reportException({ isFatal, message }: { isFatal: boolean; message: string }) {
        if (isFatal) onFailure(message);
      },
    },
    DialogManagerAndroid: {
      getConstants: () => ({
        buttonClicked: "clicked",
        buttonPositive: "yes",
        buttonNegative: "no",
      }),
      showAlert: (buttons: Dialog, _onError: unknown, onAction: PressButton) =>
        onDialog(buttons, onAction),
    },
    NativeReactNativeFeatureFlagsCxx: createInertModule({}, () => false),
    NativeMicrotasksCxx: { queueMicrotask },
    NativeDOMCxx: createInertModule({ ...measurements, linkRootNode: () => ({}) }, () => undefined),
    NitroModules: { install: () => undefined },
    WebRTCModule: createWebrtcModule(emit),
    WebSocketModule: {
      connect(url: string, _protocols: string[], _options: object, id: number) {
        const socket = new WebSocket(url);
        sockets.set(id, socket);
        socket.on("open", () => emit("websocketOpen", { id, protocol: "" }));
        socket.on("message", (data) =>
          emit("websocketMessage", { id, type: "text", data: String(data) }),
        );
        socket.on("close", (closeCode, reason) =>
          emit("websocketClosed", { id, code: closeCode, reason: String(reason) }),
        );
        socket.on("error", ({ message }) => emit("websocketFailed", { id, message }));
      },
      send: (message: string, id: number) => sockets.get(id)?.send(message),
      close: (closeCode: number, reason: string, id: number) =>
        sockets.get(id)?.close(closeCode, reason),
      addListener() {},
      removeListeners() {},
    },
  };
  return new Proxy(modules, {
    get(known, name: string) {
      if (ABSENT.includes(name)) return undefined;
      known[name] ??= createInertModule(
        { getConstants: () => object(constants[name] ?? {}) },
        async () => null,
      );
      return known[name];
    },
  });
}

/** Optional modules that the libraries can work without. */
const ABSENT = [
  "EXDevLauncher",
  "ExpoGo",
  "ExponentConstants",
  "NativePerformanceCxx",
  "NativeUnimoduleProxy",
];

/** A stub module on which every unknown method returns the same fallback. */
function createInertModule(members: object, answer: () => unknown): object {
  return new Proxy(members, {
    get: (known, name) => Reflect.get(known, name) ?? (name === "then" ? undefined : answer),
  });
}
