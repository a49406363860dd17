import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { expect, inject, test } from "vitest";
import { hashedFolder, licencesFile } from "../build/site.ts";
import { product } from "../src/branding/product.ts";

const siteDir = inject("siteDir");

/** The addresses of the scripts and styles that a page names or imports, from the site's root. */
function resources(page: string): string[] {
  const text = readFileSync(join(siteDir, page), "utf8");
  const markup = text
    .replace(/(<script[^>]*>).*?<\/script>/gs, "$1")
    .replace(/<style.*?<\/style>/gs, "");
  const base = markup.match(/<base href="([^"]+)"/)?.[1] ?? `/${dirname(page)}/`;
  const named = markup.matchAll(/<(?:script|link|a)\b[^>]*\b(?:src|href)="([^"]+)"/g);
  const imported = text.matchAll(/\bimport\(new URL\(["'`]([^"'`]+)/g);
  return [...named, ...imported].map(
    ([, address]) => new URL(address, `https://site.example${base}`).pathname,
  );
}

test("every page has an icon, and finds the scripts and styles that it names", () => {
  const names = readdirSync(siteDir, { recursive: true, encoding: "utf8" });
  const pages = names.filter((name) => name.endsWith(".html"));
  expect(pages).toContain("app/index.html");
  const missing = pages.flatMap((page) =>
    resources(page)
      .filter((path) => !existsSync(join(siteDir, path)))
      .map((path) => `${page}: ${path}`),
  );
  expect(missing).toEqual([]);
  // Browsers ask for one in any case.
  const bare = pages.filter((page) => !resources(page).some((path) => /icon-64\.png$/.test(path)));
  expect(bare).toEqual([]);
});

test("the terms of every library in the scripts come along", () => {
  const names = readdirSync(siteDir, { recursive: true, encoding: "utf8" });
  const libraries = names
    .filter((name) => name.endsWith(".js.map"))
    .flatMap((name) => JSON.parse(readFileSync(join(siteDir, name), "utf8")).sources as string[])
    // Some libraries carry others, a file for each.
    .map((path) => /.*(?:\/libs\/|\/node_modules\/)((?:@[^/]+\/)?[^/.]+)/.exec(path)?.[1]);
  const terms = [licencesFile, "decoder-licences.txt"].map((name) =>
    readFileSync(join(siteDir, name), "utf8"),
  );
  const held = new Set(libraries.filter((name) => name !== undefined));
  expect(held).toContain("three");
  expect(held).toContain("zstddec");
  expect([...held].filter((name) => !terms.join().match(`\n(## )?${name} `))).toEqual([]);
});

test("just the scripts and styles that may be kept for good look so to the usual cache rule", () => {
  const names = readdirSync(siteDir, { recursive: true, encoding: "utf8" });
  const code = names.filter((name) => /\.(js|css)$/.test(name));
  const kept = code.filter((name) => /-[\w-]{8}\.(js|css)$/.test(name));
  expect(kept.length).toBeGreaterThan(50);
  expect(kept).toEqual(code.filter((name) => dirname(name) === hashedFolder));
});

test("the opening page preloads only scripts that a release renames, since WebKit goes on with its copy", () => {
  const page = readFileSync(join(siteDir, "app/index.html"), "utf8");
  const preloaded = [...page.matchAll(/"modulepreload"[^>]* href="([^"]+)"/g)].map(([, to]) => to);
  expect(preloaded.length).toBeGreaterThan(10);
  expect(preloaded.filter((address) => !/-[\w-]{8}\.js$/.test(address!))).toEqual([]);
});

test("no script needs more than a phone on iOS 15 can read", () => {
  const names = readdirSync(siteDir, { recursive: true, encoding: "utf8" });
  const newer = /static ?\{|\.to(?:Sorted|Reversed|Spliced)\(|\(\?<[=!]/;
  const scripts = names.filter((name) => name.endsWith(".js"));
  expect(scripts.length).toBeGreaterThan(50);
  expect(scripts.filter((name) => newer.test(readFileSync(join(siteDir, name), "utf8")))).toEqual(
    [],
  );
});

test("the stable entry fixes its base before anything is resolved against it", () => {
  const page = readFileSync(join(siteDir, "app/index.html"), "utf8");
  const first = (text: string) => page.indexOf(text);
  expect(page).toMatch(/<meta charset="utf-8">\s*<style data-tolvane-launch-critical>/);
  expect(first("<base ")).toBeGreaterThan(0);
  expect(first("<base ")).toBeLessThan(first('<script type="importmap"'));
  expect(first('<script type="importmap"')).toBeLessThan(first('<script type="module"'));
});

test("the opening page introduces the product in its own words", () => {
  const page = readFileSync(join(siteDir, "app/index.html"), "utf8");
  expect(page).toContain(`<title>${product.displayName}</title>`);
  expect(page).toContain(`content="${product.description["zh-CN"]}"`);
});

test("the credits are written once for each language", () => {
  const page = readFileSync(join(siteDir, "marquil-roam/credits-de-DE.html"), "utf8");
  expect(page).toContain('<html lang="de-DE">');
  expect(page).toContain("<h1>Mitwirkende</h1>");
});

test("the approved cut-out ships with the site, on a clear background", async () => {
  const cutout = sharp(join(siteDir, "mobile-opening/assets/character-cutouts/tio-v1.png"));
  expect((await cutout.stats()).isOpaque).toBe(false);
});
