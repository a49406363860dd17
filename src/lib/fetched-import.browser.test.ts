import { expect, onTestFinished, test, vi } from "vitest";
import { __vitePreload as fetchedImport } from "./fetched-import.ts";

test("code that was lost is asked for again, and code that has come needs no line any more", async () => {
  const line = vi.spyOn(window, "fetch");
  onTestFinished(() => line.mockRestore());
  const load = vi.fn(async () => "part");
  const get = () => fetchedImport(load, ["./part.js"], "https://site.test/hashed/home.js");

  line.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  await expect(get()).rejects.toThrow("Failed to fetch");
  line.mockResolvedValueOnce(new Response("gone", { status: 404 }));
  await expect(get()).rejects.toThrow("https://site.test/hashed/part.js: 404");
  expect(load).not.toHaveBeenCalled();

  line.mockResolvedValueOnce(new Response("export {}"));
  expect(await get()).toBe("part");
  line.mockRejectedValue(new TypeError("Failed to fetch"));
  expect(await get()).toBe("part");
});

test("what the page's head names is left to the browser, which has asked for it as a module", async () => {
  const line = vi.spyOn(window, "fetch");
  const link = document.createElement("link");
  link.setAttribute("href", "./hashed/named.js");
  document.head.append(link);
  onTestFinished(() => {
    line.mockRestore();
    link.remove();
  });
  await fetchedImport(async () => "part", ["./named.js"], "https://site.test/hashed/home.js");
  expect(line).not.toHaveBeenCalled();
});
