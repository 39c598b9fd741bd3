/*
 * Checks which catalogs are refused, with which codes, and what availability results from those
 * that pass. Small builders lay a change over fixture data, and `resolve` runs the result through
 * resolveProviderCatalogSnapshot with one fixed browser context. The first group mostly reduces a
 * refusal to its issue codes through `issueCodes`. The second reads the availability of the
 * resolved providers and the diagnostics that come with them. Each case builds its own input, so
 * the order of the tests does not matter.
 */
import { describe, expect, test } from "vitest";
import {
  authMethod,
  branding,
  browserContext,
  family,
  provider,
  snapshot,
} from "../testing/catalogFixtures";
import {
  ProviderCatalogValidationError,
  resolveProviderCatalogSnapshot,
  validateProviderCatalogDeclarations,
} from "./providerCatalog";

/**
 * The host context is the same in each case, so a different outcome comes from `changes` alone.
 */
const resolve = (changes: object) =>
  resolveProviderCatalogSnapshot(snapshot(changes), { authorizationHost: browserContext });
const withProvider = (changes: object) => ({ providers: [provider(changes)] });
/**
 * The change is spread over the fixture's method, so a given member replaces the default whole:
 * `transports: ["device-code"]` leaves no other transport. The provider then has this one method
 * only.
 */
const withMethod = (changes: object) =>
  withProvider({ authMethods: [{ ...authMethod(), ...changes }] });
const withAsset = (changes: object) => ({ families: [family({ branding: branding(changes) })] });
/**
 * The constraint is aimed at the method `key` of the provider `acme`, the same method whose
 * availability the table further down reads.
 */
const withConstraint = (constraint: unknown) => ({
  authorizationConstraints: { acme: { key: constraint } },
});

/**
 * An empty list means that the input was accepted. The codes keep the order in which the validator
 * reported them.
 */
function issueCodes(run: () => unknown): string[] {
  try {
    run();
    return [];
  } catch (error) {
    // Other errors are thrown again, so a crash inside the validator, such as a TypeError on null,
    // fails the test and does not pass as a refusal.
    if (!(error instanceof ProviderCatalogValidationError)) throw error;
    return error.issues.map(({ zoda }) => zoda);
  }
}

describe("validation", () => {
  // Each row lists the exact codes for one change. Some changes break two rules at once: flow "x"
  // is unsupported and also does not match the method's kind, and the binding "1key" is malformed
  // and also names no declared credential. The last two rows expect no codes, because both
  // spellings of the protocol and of the transport are accepted.
  test.each<[string, object, string[]]>([
    ["a missing list", { diagnostics: null }, ["invalid_catalog_snapshot"]],
    [
      "a family in another package's namespace",
      { families: [family({ id: "builtin.llm/acme" })] },
      ["family_owner_mismatch"],
    ],
    ["a repeated family", { families: [family(), family()] }, ["duplicate_family_id"]],
    ["a path that climbs", withAsset({ path: "art/../mark.svg" }), ["invalid_brand_asset_path"]],
    [
      "a path with backslashes",
      withAsset({ path: "art\\..\\mark.svg" }),
      ["invalid_brand_asset_path"],
    ],
    ["another media type", withAsset({ mediaType: "text/html" }), ["invalid_brand_asset_type"]],
    [
      "an accent that is no colour",
      { families: [family({ branding: { ...branding(), accentColor: "url(//evil.example)" } })] },
      ["invalid_family_accent"],
    ],
    [
      "a family id with a second slash",
      { families: [family({ id: "pkg.a/b/acme" })] },
      ["invalid_family_id"],
    ],
    ["a provider without a package", withProvider({ extensionId: "" }), ["invalid_package_id"]],
    [
      "a provider without execution",
      withProvider({ execution: null }),
      ["missing_execution_declaration"],
    ],
    ["a method id that climbs", withMethod({ id: ".." }), ["invalid_auth_method_id"]],
    [
      "a repeated method",
      withProvider({ authMethods: [authMethod(), authMethod()] }),
      ["duplicate_auth_method_id"],
    ],
    [
      "a status that reads an undeclared credential",
      withProvider({ accountStatus: { interfaceVersion: "1", credentialBindings: ["other"] } }),
      ["unbound_credential_reference"],
    ],
    [
      "an upper-case digest",
      withAsset({ digest: `sha256:${"A".repeat(64)}` }),
      ["invalid_brand_asset_digest"],
    ],
    ["an asset without an address", withAsset({ url: undefined }), ["family_asset_unresolved"]],
    ["an id that ends in a line feed", withProvider({ id: "acme\n" }), ["invalid_provider_id"]],
    [
      "a credential field that is no object",
      withProvider({ credentialFields: [{ id: "apiKey" }, null] }),
      ["missing_credential_fields"],
    ],
    [
      "bad scopes",
      withProvider({ accountStatus: { interfaceVersion: "1", requiredScopes: ["a", "a", " "] } }),
      ["duplicate_required_scope", "invalid_required_scope"],
    ],
    [
      "an unknown flow",
      withMethod({ flow: "x" }),
      ["unsupported_auth_flow", "auth_kind_flow_mismatch"],
    ],
    ["an unknown kind", withMethod({ kind: "constructor" }), ["unsupported_auth_method_kind"]],
    [
      "an environment that cannot be printed",
      withMethod({ supportedEnvironments: [{ toString: 1 }] }),
      ["unsupported_environment"],
    ],
    [
      "a malformed binding",
      withMethod({ credentialBindings: ["1key"] }),
      ["invalid_credential_binding", "unbound_credential_reference"],
    ],
    ["a null constraint", withConstraint(null), ["invalid_authorization_constraint"]],
    ["a null execution host", { executionHosts: [null] }, ["invalid_execution_host"]],
    [
      "a diagnostic without packages",
      { diagnostics: [{ zoda: "x", providerId: "acme" }] },
      ["invalid_catalog_diagnostic"],
    ],
    [
      "the standard OAuth spellings",
      withMethod({
        protocol: "oauth2-authorization-code",
        transports: ["device-code"],
        requiredCapabilities: ["provider.oauth.device-code"],
      }),
      [],
    ],
    [
      "the listed spellings",
      withMethod({ protocol: "oauth2-authorization-zoda", transports: ["device-zoda"] }),
      [],
    ],
  ])("%s", (_name, changes, codes) => {
    // The full list is compared, so an additional code or another order fails as well.
    expect(issueCodes(() => resolve(changes))).toEqual(codes);
  });

  test("one error lists every issue, families first", () => {
    // Each issue reads as path, colon and text, and issues are joined with a semicolon. One bad
    // family and one bad provider show that validation goes on after the first problem.
    expect(() =>
      resolve({ families: [family({ label: " " })], ...withProvider({ authMethods: [] }) }),
    ).toThrow(
      "families[0].label: must be a non-empty string; providers[0].authMethods: must contain at least one declared authorization method",
    );
  });

  test("missing branding is one issue in a declaration and seven in a snapshot", () => {
    // A declaration uses the local id "acme" without its package. It may not carry `owner` either,
    // and here even null counts as giving one, hence the first of the two codes.
    const declared = family({ id: "acme", branding: undefined, owner: null });
    expect(
      issueCodes(() =>
        validateProviderCatalogDeclarations({ families: [declared], providers: [] }),
      ),
    ).toEqual(["explicit_family_owner", "missing_family_branding"]);
    // Only the number is checked here, not the codes. The same gap counts as several issues
    // because a snapshot has the parts of the branding checked one by one.
    expect(issueCodes(() => resolve({ families: [family({ branding: undefined })] }))).toHaveLength(
      7,
    );
  });

  test("a package can neither declare an artwork URL nor replace that of another package", () => {
    const declarations = { families: [family({ id: "acme" })], providers: [] };
    // `toContain` is enough, since only this code matters here. The fixture's branding brings a
    // URL with it, which a snapshot needs and a declaration must not have.
    expect(issueCodes(() => validateProviderCatalogDeclarations(declarations))).toContain(
      "declared_brand_url",
    );
    // The local id is again "acme", but package and URL differ. If artwork were looked up by local
    // id alone, one family would show the other's mark.
    const copy = family({
      extensionId: "pkg.b",
      id: "pkg.b/acme",
      branding: branding({ url: "/other" }),
    });
    const { families } = resolve({ families: [family(), copy] });
    // The order of the families is kept, and each still has its own URL.
    expect(families.map(({ branding }) => branding.monochromeSvg.url)).toEqual(["/svg", "/other"]);
  });

  // The list's name is used as a computed key, so the same check covers both lists.
  test.each(["families", "providers"])("a null entry in %s is refused", (list) => {
    // The error class matters: a null entry must be reported as invalid, not crash when one of its
    // members is read.
    expect(() => resolve({ [list]: [null] })).toThrow(ProviderCatalogValidationError);
  });
});

describe("availability", () => {
  // Rows name only the members that matter. In the first, "browser-popup" lacks a capability and
  // "credential-form" takes its place. In the second there is nothing to fall back on, so the
  // popup stays selected and its missing capability is named. The rows with a constraint show that
  // the server can narrow a method or replace its message, while its "available" does not rescue a
  // method without an adapter.
  test.each<[string, object, object]>([
    [
      "a later transport stands in for one that lacks a capability",
      withMethod({ transports: ["browser-popup", "credential-form"] }),
      { state: "available", selectedTransport: "credential-form" },
    ],
    [
      "a missing capability is named",
      withMethod({ transports: ["browser-popup"] }),
      {
        reasonZoda: "provider_capability_missing",
        missingCapabilities: ["host.browser.popup"],
        selectedTransport: "browser-popup",
      },
    ],
    [
      "an unknown capability is told apart",
      withMethod({ requiredCapabilities: ["pkg.a/gpu"] }),
      { reasonZoda: "provider_capability_unregistered" },
    ],
    [
      "a method is blocked when another package claims its provider's id",
      { providers: [provider(), provider({ extensionId: "pkg.b" })] },
      { reasonZoda: "provider_id_ambiguous" },
    ],
    [
      "the standard spelling of the device transport needs a capability too",
      withMethod({ transports: ["device-code"] }),
      { missingCapabilities: ["provider.oauth.device-code"] },
    ],
    [
      "no adapter",
      withMethod({ protocol: "none" }),
      { reasonZoda: "provider_authorization_pair_unavailable" },
    ],
    [
      "other environments are suggested",
      withMethod({ supportedEnvironments: ["tauri-windows", "tauri-macos", "ios"] }),
      {
        userMessage:
          "This sign-in method is not available here. Use the Windows desktop app, the Mac desktop app or the iPhone and iPad app.",
      },
    ],
    [
      "the server withdraws a method",
      withConstraint({ state: "unavailable", missingCapabilities: ["x"], userMessage: "Paused." }),
      {
        reasonZoda: "authorization_restricted_by_host",
        userMessage: "Paused.",
        missingCapabilities: ["x"],
      },
    ],
    [
      "the server limits environments",
      withConstraint({ state: "available", missingCapabilities: [], allowedEnvironments: ["ios"] }),
      { reasonZoda: "authorization_environment_restricted" },
    ],
    [
      "the server cannot grant a method",
      {
        ...withMethod({ protocol: "none" }),
        ...withConstraint({ state: "available", missingCapabilities: [] }),
      },
      { state: "unavailable" },
    ],
  ])("%s", (_name, changes, expected) => {
    // `toMatchObject` ignores members that the row leaves out. If the provider or the method were
    // missing, the optional chain would give undefined and the match would fail.
    expect(resolve(changes).providers[0]?.availability.authenticationMethods.key).toMatchObject(
      expected,
    );
  });

  // The two reasons are told apart by the hosts: with none there is nothing for the target, while
  // a "server" host in the "ios" environment has the right target but an environment that the
  // fixture's provider does not support.
  test.each([
    [[], "provider_execution_target_unsupported"],
    [
      [{ environmentId: "ios", target: "server", capabilities: [] }],
      "provider_execution_environment_unsupported",
    ],
  ])("inference with the hosts %j", (executionHosts, reasonZoda) => {
    expect(resolve({ executionHosts }).providers[0]?.availability.execution).toMatchObject({
      reasonZoda,
    });
  });

  test("inference runs on the first host that has the required capabilities", () => {
    const capabilities = ["network.https-egress"];
    // Both environments are supported, so the capability alone decides between the hosts.
    const execution = {
      target: "server",
      supportedEnvironments: ["zoda-web-server", "ios"],
      requiredCapabilities: capabilities,
    };
    const { executionHosts } = snapshot();
    // Resolves the same provider against a given list of hosts and returns its execution result.
    const on = (hosts: object[]) =>
      resolve({ ...withProvider({ execution }), executionHosts: hosts }).providers[0]?.availability
        .execution;
    // The fixture's own hosts do not offer the capability, so inference is unavailable and the
    // result names what is missing.
    expect(on(executionHosts)).toMatchObject({
      state: "unavailable",
      missingCapabilities: capabilities,
    });
    // The suitable host is added at the end. Its selection shows that the search goes on past
    // hosts that lack the capability.
    expect(
      on([...executionHosts, { environmentId: "ios", target: "server", capabilities }]),
    ).toMatchObject({
      selectedExecutionHost: { environmentId: "ios" },
    });
  });

  test('"constructor" is an ordinary id', () => {
    // Every plain object inherits a member called "constructor". With no constraints given, a
    // careless lookup by provider or method id would find that inherited function and take it for
    // a constraint.
    const catalog = resolve({
      ...withProvider({
        id: "constructor",
        authMethods: [authMethod({ id: "name" }), authMethod({ id: "constructor" })],
      }),
      authorizationConstraints: {},
    });
    // Object.values sees own members only, so both methods must have been stored as real entries
    // to be counted.
    const methods = Object.values(catalog.providers[0]?.availability.authenticationMethods ?? {});
    expect(methods.map(({ state }) => state)).toEqual(["available", "available"]);
  });

  test("a provider without a family is kept but unusable, whatever the server claims for it", () => {
    // The input itself supplies a `family` and an "available" state next to a `familyId` that no
    // listed family has. Neither may survive, because both have to be worked out from the catalog.
    const { providers, diagnostics } = resolve(
      withProvider({
        familyId: "pkg.b/gone",
        family: family(),
        availability: { execution: { state: "available" } },
      }),
    );
    // The key must be absent, not merely undefined, so code that tests for its presence also sees
    // that there is no family.
    expect(providers[0]).not.toHaveProperty("family");
    expect(providers[0]?.availability.execution.reasonZoda).toBe("provider_family_unresolved");
    // The problem is reported once, with the id that could not be found, while the provider stays
    // in the list.
    expect(diagnostics).toEqual([
      { zoda: "provider_family_unresolved", providerId: "acme", familyId: "pkg.b/gone" },
    ]);
  });

  test("a shared id blocks both providers, unless the server reserves it for one", () => {
    // The provider from "pkg.b" comes first, and the arrays of reasons below follow this order.
    const providers = [provider({ extensionId: "pkg.b" }), provider()];
    // Resolves both providers with the given server diagnostics and returns one reason for each.
    // Undefined stands for a provider whose execution is not blocked.
    const reasons = (diagnostics: object[]) =>
      resolve({ providers, diagnostics }).providers.map(
        ({ availability }) => availability.execution.reasonZoda,
      );
    // The server reports nothing here, so the conflict is found from the two declarations alone,
    // and it counts against both.
    expect(reasons([])).toEqual(["provider_id_ambiguous", "provider_id_ambiguous"]);
    // The reservation lists only "pkg.b", so that provider is blocked and the other has no reason.
    // The second result also shows that the shared id is no longer treated as ambiguous.
    expect(
      reasons([
        { zoda: "provider_id_reserved_by_builtin", providerId: "acme", packageIds: ["pkg.b"] },
      ]),
    ).toEqual(["provider_id_reserved_by_builtin", undefined]);
  });
});
