import { expect, test, vi } from "vitest";
import { createCarrierPresentation, openNativeExternal } from "./app-host.ts";

test("only https addresses are opened outside the app", async () => {
  const openBrowser = vi.fn();
  for (const url of ["http://a.example/", "javascript:alert(1)", "marquil://room"])
    await expect(openNativeExternal(url, { openBrowser })).rejects.toThrow("Unsupported");
  await openNativeExternal("HTTPS://A.example", { openBrowser });
  expect(openBrowser.mock.calls).toEqual([["https://a.example/"]]);
});

test("the carrier's mark goes with the latest sheet, however that ends", async () => {
  const root = document.createElement("html");
  const present = createCarrierPresentation(root);
  let refuse = (_error: Error) => {};
  const first = present(async () => "token");
  const second = present(() => new Promise((_, reject) => (refuse = reject)));
  expect([await first, root.dataset.tolvaneCarrierSheet]).toEqual(["token", "true"]);
  refuse(new Error("refused"));
  await expect(second).rejects.toThrow("refused");
  expect(root.dataset.tolvaneCarrierSheet).toBeUndefined();
});
