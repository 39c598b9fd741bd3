/**
 * The local platform's account session worker. It keeps the open account's keys and its session's proof
 * key in memory only, and runs as a shared worker or as a dedicated one. Served as it is, unbundled.
 */

const REQUEST_TIMEOUT_MS = 30_000;
/** The PKCS #8 header before a 32-byte Ed25519 seed; Web Crypto imports no bare seed. */
const ED25519_SEED_PREFIX = "MC4CAQAwBQYDK2VwBCIEIA==";

/** Each connected port, with the origin that its window can reach through the desktop shell. */
const ports = new Map();
const nativeFetches = new Map();
let nextNativeFetchId = 1;

let snapshot = snapshotOf("locked");
/** The open account: { material, proofKey }. */
let account = null;
/** The proof key of an account that the window is still creating, recovering or connecting. */
let prepared = null;
/** Transitions run one after the other, so that "locked" is published before the next "ready". */
let transitions = Promise.resolve();

const commands = {
  status: () => snapshot,

  "runtime-material": () => afterTransitions(() => account?.material ?? null),

  "authorize-request": ({ method, target, body, expectedAuthority }) =>
    afterTransitions(() => {
      if (!account) throw new Error("No account is open.");
      if (expectedAuthority && !isSameAccount(account.material, expectedAuthority)) {
        throw new Error("The selected authenticated profile changed before the request completed.");
      }
      return proofHeaders(account.proofKey, method, target, fromBase64(body));
    }),

  "prepare-session": (material) =>
    transition(async () => {
      const { proofKey, proof } = await newSession(material);
      prepared = { signingPublicKey: material.signingPublicKey, proofKey };
      return proof;
    }),

  "abort-prepared-session": () =>
    transition(() => {
      prepared = null;
    }),

  // A connected device adopts twice: it learns the account's name from the first bootstrap.
  "adopt-created-account": (material) =>
    transition(() => {
      const { signingPublicKey } = material;
      const isPrepared = prepared?.signingPublicKey === signingPublicKey;
      const isOpen = account?.material.signingPublicKey === signingPublicKey;
      if (!isPrepared && !isOpen) throw new Error("No browser session was prepared.");
      const { proofKey } = isPrepared ? prepared : account;
      prepared = null;
      return openAccount(material, async () => proofKey);
    }),

  unlock: (material) => transition(() => openAccount(material, () => signIn(material))),

  lock: () =>
    transition(() => {
      account = null;
      prepared = null;
      publish(snapshotOf("locking"));
      publish(snapshotOf("locked"));
    }),
};

function transition(operation) {
  const result = transitions.then(operation);
  transitions = result.catch(() => undefined);
  return result;
}

function afterTransitions(operation) {
  return transitions.then(operation);
}

async function openAccount(material, obtainProofKey) {
  const before = snapshot;
  if (account && !isSameAccount(account.material, material)) account = null;
  try {
    publish(snapshotOf("authenticating", material));
    const proofKey = await obtainProofKey();
    publish(snapshotOf("hydrating", material));
    const headers = await proofHeaders(proofKey, "GET", "/v3/bootstrap", new Uint8Array());
    const bootstrap = await requestJson(material, "/v3/bootstrap", "Account bootstrap", {
      headers,
    });
    if (bootstrap?.accountId !== material.accountId) {
      throw new Error("Account bootstrap identity mismatch.");
    }
    account = { material, proofKey };
    publish({ ...snapshotOf("ready", material), bootstrap });
    return snapshot;
  } catch (error) {
    // A renewal that did not reach the server leaves the account open for the next try.
    if (error instanceof ServerRefusal) account = null;
    publish(account ? before : { ...snapshotOf("error"), error: error.message });
    throw error;
  }
}

async function signIn(material) {
  const { proofKey, proof } = await newSession(material);
  await requestJson(material, "/v3/auth/browser-sessions", "Browser sign-in", {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({
      signingPublicKey: material.signingPublicKey,
      proofPublicKey: proof.proofPublicKey,
      timestampMs: proof.sessionTimestampMs,
      signature: proof.sessionSignature,
      label: "Zanvo Zoda Web",
    }),
  });
  return proofKey;
}

/** A new proof key, and the device's signature that binds it to the account. */
async function newSession({ serverIdentity, signingSeed, signingPublicKey }) {
  const pair = await keyOperation("generate-proof-key", () =>
    crypto.subtle.generateKey("Ed25519", false, ["sign"]),
  );
  const proofPublicKey = toBase64(await crypto.subtle.exportKey("raw", pair.publicKey));
  const signingKey = await keyOperation("import-signing-key", async () => {
    const pkcs8 = Uint8Array.of(...fromBase64(ED25519_SEED_PREFIX), ...fromBase64(signingSeed));
    try {
      return await crypto.subtle.importKey("pkcs8", pkcs8, "Ed25519", false, ["sign"]);
    } finally {
      pkcs8.fill(0);
    }
  });
  const sessionTimestampMs = Date.now();
  const sessionSignature = await sign(signingKey, [
    "zanvo-browser-session-v1",
    serverIdentity,
    signingPublicKey,
    proofPublicKey,
    sessionTimestampMs,
  ]);
  return {
    proofKey: { privateKey: pair.privateKey, publicKey: proofPublicKey },
    proof: { proofPublicKey, sessionTimestampMs, sessionSignature },
  };
}

async function proofHeaders({ privateKey, publicKey }, method, target, body) {
  const digest = toBase64(await crypto.subtle.digest("SHA-256", body));
  const time = String(Date.now());
  const nonce = crypto.randomUUID();
  const lines = ["zanvo-browser-request-v1", method, target, digest, time, nonce];
  return {
    "X-Zanvo-Proof-Key": publicKey,
    "X-Zanvo-Proof-Time": time,
    "X-Zanvo-Proof-Nonce": nonce,
    "X-Zanvo-Proof-Signature": await sign(privateKey, lines),
  };
}

function sign(key, lines) {
  const message = new TextEncoder().encode(lines.join("\n"));
  return keyOperation("sign", async () =>
    toBase64(await crypto.subtle.sign("Ed25519", key, message)),
  );
}

/** The gate recognises this wording and tries again with a fresh worker. */
async function keyOperation(step, operation) {
  try {
    return await operation();
  } catch ({ name, message }) {
    throw new Error(`Account key operation failed at ${step} (${name}: ${message})`);
  }
}

class ServerRefusal extends Error {}

async function requestJson({ serverUrl }, path, action, init) {
  const response = await send(new URL(path, serverUrl), init);
  const body = await response.json().catch(() => null);
  if (response.ok) return body;
  // By the status, a window tells a server that is down from one that refuses the account.
  if (response.status >= 500) throw new Error(`${action} failed: HTTP ${response.status}`);
  throw new ServerRefusal(`${action} failed: ${body?.message ?? `HTTP ${response.status}`}`);
}

/** Goes through the desktop shell when a window offers that for the server's origin. */
function send(url, { method = "GET", headers, body }) {
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const [port] = [...ports].findLast(([, origin]) => origin === url.origin) ?? [];
  if (!port) return fetch(url, { method, headers, body, signal, cache: "no-store" });

  const requestId = nextNativeFetchId++;
  const request = {
    url: url.href,
    method,
    headers: Object.entries(headers),
    bodyBase64: body ? toBase64(new TextEncoder().encode(body)) : null,
    credentials: "include",
  };
  return new Promise((resolve, reject) => {
    nativeFetches.set(requestId, ({ response, error }) => {
      if (response) resolve(new Response(fromBase64(response.bodyBase64), response));
      else reject(new Error(error));
    });
    signal.onabort = () => reject(signal.reason);
    port.postMessage({ event: "native-fetch", requestId, request });
  }).finally(() => nativeFetches.delete(requestId));
}

function snapshotOf(state, material = {}) {
  const { profileId = null, accountId = null, accountName = null, serverUrl = null } = material;
  return { state, profileId, accountId, accountName, serverUrl, bootstrap: null, error: null };
}

function publish(next) {
  snapshot = next;
  for (const port of ports.keys()) port.postMessage({ event: "state", snapshot });
}

function isSameAccount(left, right) {
  const server = ({ serverUrl }) => serverUrl.trim().replace(/\/+$/, "");
  return (
    left.profileId === right.profileId &&
    left.accountId === right.accountId &&
    server(left) === server(right)
  );
}

function toBase64(buffer) {
  return btoa(String.fromCharCode(...new Uint8Array(buffer)));
}

function fromBase64(text) {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}

async function reply(port, { id, command, payload }) {
  try {
    if (!Object.hasOwn(commands, command)) throw new Error("The command is unknown.");
    port.postMessage({ id, ok: true, result: await commands[command](payload) });
  } catch (error) {
    port.postMessage({ id, ok: false, error: error.message });
  }
}

function connect(port) {
  ports.set(port, null);
  port.onmessage = ({ data }) => {
    if (data.command === "disconnect") ports.delete(port);
    else if (data.command === "configure-native-http") ports.set(port, data.origin);
    else if (data.command === "native-fetch-response") nativeFetches.get(data.requestId)?.(data);
    else reply(port, data);
  };
}

if ("onconnect" in self) self.onconnect = (event) => connect(event.ports[0]);
else connect(self);
