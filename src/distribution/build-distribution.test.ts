import { afterEach, expect, test, vi } from "vitest";

afterEach(() => vi.unstubAllGlobals());

function builtWith(marker: unknown, environment: string) {
  vi.resetModules();
  vi.stubGlobal("__TOLVANE_IS_DISTRIBUTE__", marker);
  vi.stubGlobal("__TOLVANE_BACKEND_ENVIRONMENT__", environment);
  return import("./build-distribution.ts");
}

test("only a build against the production backend may be marked for the stores", async () => {
  expect((await builtWith(true, "production")).REQUEST_IS_DISTRIBUTE).toBe(true);
  expect(await builtWith(undefined, "development")).toMatchObject({
    REQUEST_IS_DISTRIBUTE: false,
    buildDistribution: { backendEnvironment: "development" },
  });
  await expect(builtWith(true, "development")).rejects.toThrow("cannot be marked");
  await expect(builtWith("true", "production")).rejects.toThrow("distribution marker");
});
