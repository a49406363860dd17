import { expect, test } from "vitest";
import { type BackendScope, resolveBackendService } from "./backend-service.ts";
import { deploymentOrigins } from "./deployment-origins.ts";
import { distributions, resolveDistribution } from "./distributions.ts";

test("the web build of the CN region talks to the CN production service", () => {
  const profile = resolveDistribution();
  expect(profile).toMatchObject({
    id: "web-cn",
    displayName: "曜汀AI",
    apiOrigin: deploymentOrigins.cnProductionApi,
    backendService: {
      apiRoot: "/tolvane/api/v1",
      appId: "tolvane-cn-pc",
      sessionScope: "tolvane:cn:production:tolvane-cn-pc",
    },
  });
  expect(profile.backendService).not.toHaveProperty("deployment");
});

test("test and preview builds keep to their own servers", () => {
  expect(resolveDistribution("web-cn-preview")).toMatchObject({
    apiOrigin: deploymentOrigins.cnPreviewApi,
    backendService: { apiRoot: "/api/v1", sessionScope: expect.stringMatching(/:opc-preview$/) },
  });
  expect(resolveDistribution("web-global", { testChannel: true }).apiOrigin).toBe(
    deploymentOrigins.globalTestApi,
  );
  expect(() =>
    resolveDistribution("web-global", { testChannel: true, environment: "production" }),
  ).toThrow("Tolvane TEST channel cannot select production");
  expect(() => resolveDistribution("android-global-test", { environment: "production" })).toThrow(
    "Dedicated Tolvane TEST profile cannot select another environment",
  );
  expect(() => resolveDistribution("toString")).toThrow("Unknown Marquil distribution: toString");
});

test("every distribution resolves to a service of its own region", () => {
  for (const [id, row] of Object.entries(distributions)) {
    const { backendService, appId } = resolveDistribution(id);
    expect(backendService.region).toBe(row.region);
    expect(appId).toBe(row.appId);
  }
});

test("a combination that no service is registered for is refused", () => {
  const scope: BackendScope = { region: "CN", environment: "test", platform: "web" };
  const refused: [Partial<Record<keyof BackendScope, string>>, string][] = [
    [{ region: "constructor" }, "TOLVANE_BACKEND_SCOPE_INVALID"],
    [{ environment: "staging" }, "TOLVANE_BACKEND_SCOPE_INVALID"],
    [{ platform: "tv" }, "TOLVANE_BACKEND_SCOPE_INVALID"],
    [{ region: "GLOBAL", platform: "wechat" }, "TOLVANE_BACKEND_PLATFORM_UNREGISTERED"],
    [
      { deployment: "opc-preview", environment: "production" },
      "TOLVANE_BACKEND_DEPLOYMENT_INVALID",
    ],
    [{ deployment: "other" }, "TOLVANE_BACKEND_DEPLOYMENT_INVALID"],
  ];
  for (const [change, message] of refused) {
    expect(() => resolveBackendService({ ...scope, ...change } as BackendScope)).toThrow(message);
  }
  expect(
    resolveBackendService({ region: "GLOBAL", environment: "development", platform: "ios" }),
  ).toMatchObject({ origin: deploymentOrigins.globalTestApi, businessRoot: "/tolvane-dev" });
});
