/*
 * Plays the native side of Expo for a test phone, with memory in place of the device's storage.
 * `createPhoneStorage` makes the maps and the update engine once, and each call of `createExpo`
 * builds new module objects over them. Items, files and updates therefore pass from one app start
 * to the next, while event listeners belong to the module objects and are left behind with them.
 * File contents, response bytes and errors are handed to the app through the `Realm`.
 */
import { decodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { loopbackEndpoint } from "@zanvo/zoda/platform/updates/loopbackUpdates";
import {
  createPageUpdateEngine,
  type PageUpdateEngine,
} from "@zanvo/zoda/platform/updates/pageUpdateEngine";
import { getConfig } from "expo/config";
import type { Realm } from "./realm";

/** The state that survives an app restart. */
export interface PhoneStorage {
  /** The app's uncaught errors and its warnings, over all its starts. */
  readonly failures: string[];
  readonly items: Map<string, string>;
  /** The app's files, by their addresses. */
  readonly files: Map<string, Uint8Array>;
  readonly engine: PageUpdateEngine;
  /** Set by the running app, so that the update engine can restart it. */
  restart: () => void;
}

export function createPhoneStorage({ publisherKey }: { publisherKey: string }): PhoneStorage {
  // The update engine's own store. It is apart from `files`, so the app's file system does not
  // show what the engine keeps, yet it lives as long as the storage does.
  const kept = new Map<string, Uint8Array<ArrayBuffer>>();
  const storage: PhoneStorage = {
    failures: [],
    items: new Map(),
    files: new Map(),
    restart: () => undefined,
    engine: createPageUpdateEngine({
      runtimeVersion: String(appConfig.runtimeVersion),
      publisherKey: decodeBase64Url(publisherKey),
      // Looks up `restart` when the engine calls it. Passing `storage.restart` itself would fail,
      // as `storage` is not yet assigned here, and would also miss the function that a running app
      // sets later.
      restart: () => storage.restart(),
      store: {
        read: async (address) => kept.get(address) ?? null,
        write: async (address, bytes) => void kept.set(address, bytes),
        clear: async () => kept.clear(),
      },
    }),
  };
  return storage;
}

/**
 * Read once when the module loads, from the working directory, so the tests have to run in the
 * app's project folder.
 */
const appConfig = getConfig(process.cwd(), { isPublicConfig: true }).exp;

type Listener = (payload?: unknown) => void;

/** The base class of Expo's native objects. */
class SharedObject {
  /**
   * Holds one listener for each event name: a later one replaces the earlier, and removal goes by
   * the name.
   */
  private readonly listeners = new Map<string, Listener>();
  addListener(event: string, listener: Listener): { remove(): void } {
    this.listeners.set(event, listener);
    return { remove: () => void this.listeners.delete(event) };
  }
  removeListener(): void {}
  removeAllListeners(event: string): void {
    this.listeners.delete(event);
  }
  /**
   * Calls the listener before it returns, and does nothing if nobody listens.
   */
  emit(event: string, payload?: unknown): void {
    this.listeners.get(event)?.(payload);
  }
}

interface Links {
  /** The link that launched the app. */
  readonly launchLink: string | null;
  readonly openLink: (link: string) => void;
}

/** The global through which Expo finds its native modules. */
export function createExpo(
  realm: Realm,
  { items, files, engine }: PhoneStorage,
  { launchLink, openLink }: Links,
  notificationModules: Readonly<Record<string, object>>,
): object {
  // The engine's launch state is read once, while this object is built. A new manifest or update
  // id reaches the app only through another `createExpo` call.
  const known: Readonly<Record<string, object>> = {
    ...notificationModules,
    ExpoFetchModule: createFetchModule(realm),
    ExpoSecureStore: {
      // The service is part of the address: key "token" in service "main" is kept as "main/token".
      // All three methods must build it alike, or values could no longer be found or deleted.
      getValueWithKeyAsync: async (key: string, { keychainService }: Service) =>
        items.get(`${keychainService}/${key}`) ?? null,
      setValueWithKeyAsync: async (value: string, key: string, { keychainService }: Service) =>
        void items.set(`${keychainService}/${key}`, value),
      deleteValueWithKeyAsync: async (key: string, { keychainService }: Service) =>
        void items.delete(`${keychainService}/${key}`),
    },
    ExpoUpdates: {
      isEnabled: true,
      isEmbeddedLaunch: engine.isEmbeddedLaunch,
      updateId: engine.updateId,
      manifestString: JSON.stringify(engine.manifest),
      runtimeVersion: appConfig.runtimeVersion,
      setUpdateRequestHeadersOverride: engine.setRequestHeaders,
      checkForUpdateAsync: engine.checkForUpdate,
      fetchUpdateAsync: engine.fetchUpdate,
      reload: engine.reload,
    },
    ExponentConstants: { manifest: appConfig, executionEnvironment: "bare" },
    ExpoApplication: { nativeApplicationVersion: appConfig.version },
    ExpoLinking: { getLinkingURL: () => launchLink },
    ExpoLocalization: {
      getLocales: () => realm.object([{ languageTag: "en-US" }]),
      getCalendars: () => realm.object([{ uses24hourClock: false }]),
    },
    ExpoCamera: {},
    ExpoAsset: { downloadAsync: async (url: string) => url },
    ExpoFontLoader: { getLoadedFonts: () => [], loadAsync: async () => undefined },
    ExpoFontUtils: {},
    FileSystem: createFileSystem(realm, files),
    ZanvoMobileUpdatesBridge: {
      ...loopbackEndpoint,
      // Replaces the `addListener` of `SharedObject` for this module. Only the request event is
      // connected to the loopback endpoint, and what `onRequest` returns serves as its `remove`.
      addListener: (event: string, listener: Listener) => ({
        remove:
          event === "ZanvoMobileUpdateRequest"
            ? loopbackEndpoint.onRequest(listener)
            : () => undefined,
      }),
    },
    ZanvoAndroidTargetCompanion: {
      isInstalled: async () => true,
      open: async () => openLink("zanvocode:///run-here"),
    },
  };
  const modules: Record<string, object> = {};
  for (const [name, members] of Object.entries(known)) {
    // Each module gets its own `SharedObject`, so that equal event names in two modules do not
    // meet. The members become properties of the instance and so win over methods of the class.
    modules[name] = Object.assign(new SharedObject(), members, { __expo_module_name__: name });
  }
  return {
    EventEmitter: SharedObject,
    NativeModule: SharedObject,
    SharedObject,
    SharedRef: SharedObject,
    modules,
    getViewConfig: () => ({ validAttributes: {}, directEventTypes: {} }),
  };
}

interface Service {
  readonly keychainService?: string;
}

/**
 * File objects hold only an address, and the bytes are in the shared map. Two objects with the
 * same `uri` therefore see the same file, also after a restart.
 */
function createFileSystem({ bytes, error }: Realm, files: Map<string, Uint8Array>): object {
  class FileSystemDirectory extends SharedObject {
    constructor(readonly uri: string) {
      super();
    }
    validatePath(): void {}
  }

  class FileSystemFile extends SharedObject {
    constructor(public uri: string) {
      super();
    }
    validatePath(): void {}
    get exists(): boolean {
      return files.has(this.uri);
    }
    async bytes(): Promise<Uint8Array> {
      // Inside the method, `bytes` is the realm's function and not the method itself, which would
      // need `this`.
      return bytes(this.content());
    }
    write(content: Uint8Array): void {
      // Stores a copy, so the app can reuse its array without changing the file. Each write thus
      // puts a new object in the map, by which a test can tell that a write has happened.
      files.set(this.uri, Uint8Array.from(content));
    }
    moveSync({ uri }: FileSystemFile, options?: { readonly overwrite: boolean }): void {
      if (files.has(uri) && !options?.overwrite) throw error("Destination already exists");
      // `content` throws for a missing source before anything has changed. Afterwards this object
      // follows the file to its new address.
      files.set(uri, this.content());
      files.delete(this.uri);
      this.uri = uri;
    }
    delete(): void {
      // Called only for its error, since deleting a missing key from a map would pass silently.
      this.content();
      files.delete(this.uri);
    }
    private content(): Uint8Array {
      const content = files.get(this.uri);
      // An empty file is still an array and so passes this check; only a missing one throws.
      if (!content) throw error("The file does not exist");
      return content;
    }
  }

  return { FileSystemFile, FileSystemDirectory, documentDirectory: "file:///documents/" };
}

interface NativeRequestInit extends Pick<RequestInit, "method" | "redirect"> {
  readonly headers: [string, string][];
}

function createFetchModule({ buffer, bytes, error }: Realm): object {
  class NativeResponse extends SharedObject {
    /**
     * One controller serves both classes: cancelling the request or the stream aborts the same
     * fetch, including a body that is still arriving.
     */
    readonly cancelled = new AbortController();
    answer: Response | null = null;
    get _rawHeaders(): [string, string][] {
      return [...(this.answer?.headers ?? [])];
    }
    get status(): number {
      // Until `start` has stored an answer, the getters return placeholders, here -1.
      return this.answer?.status ?? -1;
    }
    get statusText(): string {
      return this.answer?.statusText ?? "";
    }
    get url(): string {
      return this.answer?.url ?? "";
    }
    get redirected(): boolean {
      return this.answer?.redirected ?? false;
    }
    /**
     * Returns the whole body at once, so no chunks follow as events.
     */
    async startStreaming(): Promise<Uint8Array> {
      return bytes(await this.content());
    }
    cancelStreaming(): void {
      this.cancelled.abort();
    }
    async arrayBuffer(): Promise<ArrayBuffer> {
      return buffer(await this.content());
    }
    /**
     * A fetch body can be read only once, so a response allows one of `startStreaming`,
     * `arrayBuffer` and `text`. Without an answer the result is empty.
     */
    private async content(): Promise<Uint8Array> {
      return new Uint8Array((await this.answer?.arrayBuffer()) ?? []);
    }
    async text(): Promise<string> {
      return (await this.answer?.text()) ?? "";
    }
  }

  class NativeRequest extends SharedObject {
    constructor(private readonly response: NativeResponse) {
      super();
    }
    /**
     * Fills the response given to the constructor instead of returning one, so the app reads
     * status and body from that object once this resolves.
     */
    async start(url: string, init: NativeRequestInit, body: Uint8Array | null): Promise<void> {
      const { signal } = this.response.cancelled;
      try {
        const content = body && new Uint8Array(body);
        this.response.answer = await fetch(url, { ...init, body: content, signal });
      } catch (failure) {
        // An aborted fetch ends here too. Only the text of the failure is kept, in an error of the
        // app's realm.
        throw error(String(failure));
      }
    }
    cancel(): void {
      this.response.cancelled.abort();
    }
  }

  return { NativeRequest, NativeResponse };
}
