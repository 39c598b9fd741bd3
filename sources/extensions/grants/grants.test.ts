/*
 * Checks how grants are read from an account's data and how a request is matched against them,
 * from the full decision down to the comparison of hosts and paths. The decision table compares
 * the exact reason, so it also fixes which rule answered: name, alias, workspace or resource. The
 * refusal tables collect addresses and paths that look covered when compared as text but lead
 * elsewhere. The last test replaces the global URL class and arranges for its return beforehand,
 * so the other tests keep the real parser.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { extractGrantedCapabilities, grantListHoldsCapability } from "./capabilities";
import { decideCapability, isCapabilityAllowed } from "./capabilityDecision";
import { grantMatchesResource } from "./resourceScopes";

test("granted capabilities are normalized, and malformed ones skipped", () => {
  // The first two become the same id and are listed once. "Capability.x" is refused only because
  // trimming and lower-casing come before the prefix check. "__proto__" must survive like any
  // other text, which it does because duplicates are removed with a Set and not with object keys.
  const capabilities = [" A.B ", "a.b", " Capability.x", "", 7, "__proto__"];
  const capabilityGrants = [null, "a.c", ...capabilities.map((capability) => ({ capability }))];
  expect(extractGrantedCapabilities({ runtimePolicy: { capabilityGrants } })).toEqual([
    "a.b",
    "__proto__",
  ]);
  expect(extractGrantedCapabilities({ runtimePolicy: [{ capabilityGrants }] })).toEqual([]);
  expect(grantListHoldsCapability([{ capability: " A.B" }], "a.b ")).toBe(true);
  // Both sides normalize to null, and two nulls must not count as a match.
  expect(grantListHoldsCapability([{ capability: "" }], " ")).toBe(false);
});

// Aliases work in one direction, hence the pair of rows with the terminal and pty sessions
// swapped. "constructor" would be found on the prototype if the aliases were a plain object.
// "/W/a" lies within "/w" because paths are compared in lower case.
test.each([
  [[], { capability: "a" }, "deny", "no capabilities granted"],
  [["a.b"], { capability: " A.B " }, "allow", "granted capability 'a.b'"],
  [
    ["terminal.session"],
    { capability: "pty.session" },
    "allow",
    "grant alias 'terminal.session' authorizes 'pty.session'",
  ],
  [
    ["pty.session"],
    { capability: "terminal.session" },
    "deny",
    "capability 'terminal.session' not in granted set",
  ],
  [["a"], { capability: "constructor" }, "deny", "capability 'constructor' not in granted set"],
  [
    ["filesystem.workspace.read"],
    { capability: "filesystem.tree", resource: "/W/a", workspaceRoot: "/w" },
    "allow",
    "workspace grant 'filesystem.workspace.read' authorizes 'filesystem.tree' within the workspace",
  ],
  [
    ["network.OK.com"],
    { capability: "network.fetch", resource: "ok.com" },
    "allow",
    "resource-scoped grant 'network.OK.com' covers 'ok.com'",
  ],
])("%j and %j: %s", (granted, request, decision, reason) => {
  expect(decideCapability(granted, request)).toEqual({ decision, reason });
});

// The row with "a\b\c" reads as "/work/app/etc/passwd" when backslashes separate folders, but as
// "/etc/passwd" where they belong to a name, so it is refused. A workspace must be narrower than
// "/", and the resource must be an absolute path.
test.each([
  ["filesystem.read", "/work/app-2/a", "/work/app"],
  ["filesystem.read", "/work/app/../secrets", "/work/app"],
  ["filesystem.read", "/work/app/..\\secrets", "/work/app"],
  ["filesystem.read", "/work/app/a\\b\\c/../../../etc/passwd", "/work/app"],
  ["filesystem.read", "/etc/passwd", "/"],
  ["filesystem.read", "app/a", "app"],
  ["filesystem.write", "/work/app/a", "/work/app"],
])(
  "a workspace read grant does not allow %s of %s in %s",
  (capability, resource, workspaceRoot) => {
    expect(
      isCapabilityAllowed(["filesystem.workspace.read"], { capability, resource, workspaceRoot }),
    ).toBe(false);
  },
);

// The "@" in the second row is harmless because it follows the host. Both spellings of "bücher.de"
// pass through the URL parser and so get the same ASCII form. A drive letter shows that
// backslashes are separators, which makes ".." unambiguous.
test.each([
  ["network.ok.com", "ok.com"],
  ["network.ok.com", " HTTPS://Api.OK.com:8443/a@b?c#d "],
  ["network.ok.com", "ok.com:80/path"],
  ["network.ok.com", "https://ok.com?a=1"],
  ["network.bücher.de", "https://bücher.de/"],
  ["filesystem./work/app", "/work/./app\\src\\a.ts"],
  ["filesystem.c:\\work", "C:/Work"],
  ["filesystem.c:\\work", "C:\\Work\\a\\..\\b"],
])("%s covers %s", (grant, resource) => {
  expect(grantMatchesResource(grant, resource)).toBe(true);
});

test.each([
  ["network.ok.com", "notok.com"],
  ["network.ok.com", "https://ok.com:x@evil.com/"],
  ["network.ok.com", "https://user@ok.com/"],
  ["network.ok.com", "https://evil.com?.ok.com"],
  ["network.ok.com", "https://evil.com#.ok.com"],
  ["network.ok.com", "https://evil.com\\.ok.com"],
  ["network.ok.com", "https://evil.com%2f.ok.com"],
  ["network.ok.com", "https://evil.com\n.ok.com"],
  ["network.ok.com", "https://ok.com\\.evil.com"],
  ["network.ok.com", "ftp://ok.com"],
  ["network.ok.com", "a.ok.com://evil.com"],
  ["network.ok.com:443", "ok.com:22"],
  ["network.", "/etc/passwd"],
  ["network.", "evil.com."],
  ["network.etc", "/etc/passwd"],
  ["filesystem./work/app", "/work/app-2"],
  ["filesystem./work/app", "/work/app/../other"],
  ["filesystem./work", "/etc/cron.d/x\\..\\..\\..\\work\\a"],
  ["filesystem./", "/etc"],
  ["filesystem.", ""],
  ["filesystem./../etc", "/etc"],
])("%s does not cover %j", (grant, resource) => {
  expect(grantMatchesResource(grant, resource)).toBe(false);
});

// In the second row the host part matches the grant, so only the family check, which compares the
// words before the first dot, refuses the file write.
test.each([
  ["filesystem./work", "filesystem.write", "/work/a", true],
  ["network.ok.com", "filesystem.write", "ok.com/../../etc/passwd", false],
  ["network.ok.com", "process.run", "ok.com", false],
  ["filesystem./work", "process.run", "/work/a", false],
  ["filesystem.ok.com", "network.fetch", "ok.com/a", false],
  ["filesystem.read", "filesystem.write", "read/a", false],
  ["filesystem.workspace.read", "filesystem.write", "workspace.read", false],
])("a scoped grant stays in its family: %s, %s of %s", (grant, capability, resource, allowed) => {
  expect(isCapabilityAllowed([grant], { capability, resource })).toBe(allowed);
});

test("a host that the URL parser leaves in Unicode, as the phone's does, is not covered", () => {
  // Registered before the stub is set, so the real class returns even if an expectation fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  // The stub returns the host exactly as given, without converting or refusing any character.
  vi.stubGlobal(
    "URL",
    class {
      readonly hostname: string;
      constructor(address: string) {
        this.hostname = address.slice("https://".length);
      }
    },
  );
  // Shows that the stub works for plain hosts, so the refusal below comes from the character and
  // not from the stub.
  expect(grantMatchesResource("network.ok.com", "https://api.ok.com")).toBe(true);
  // U+FF0F is a full-width slash. As text the host ends in ".ok.com" and would pass for a
  // subdomain.
  expect(grantMatchesResource("network.ok.com", "https://evil.com\uff0f.ok.com")).toBe(false);
});
