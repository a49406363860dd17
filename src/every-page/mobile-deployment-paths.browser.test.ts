import { afterEach, expect, test, vi } from "vitest";

// The deployment's website is the page that the tests run in.
vi.stubGlobal("__DEPLOYMENT_ORIGINS__", { productWeb: location.origin });
const { publicAssetPath, publicAssetUrl, publicDeploymentBasePath } = await import(
  "./mobile-deployment-paths.ts"
);

const testPage = location.href;
const root = document.documentElement;
let base: HTMLBaseElement | undefined;

/** The address bar shows `path` while the document has this base element. */
function visit(path: string, attributes: Record<string, string>): void {
  base?.remove();
  history.replaceState(null, "", path);
  base = document.createElement("base");
  for (const [name, value] of Object.entries(attributes)) base.setAttribute(name, value);
  document.head.prepend(base);
}

afterEach(() => {
  base?.remove();
  root.removeAttribute("data-tolvane-canonical-web");
  history.replaceState(null, "", testPage);
});

test("the public files of a release lie where its page's folder says", () => {
  const expected = {
    "https://a.example/TEST/app/mobile-opening/?app=/x/": "/TEST/app/",
    "/app": "/app/",
    "/application/index.html": "/",
    "/mobile-opening/": "/",
    "/x/mobile-opening-v3/index.html": "/x/",
    "https://a.example//evil.example/app/": "/evil.example/app/",
    "/x/marquil-roam/#/app/": "/x/",
    "file:///data/app/public/mobile-opening/index.html": "/data/app/public/",
    "file:///data/www/index.html": "/data/www/",
  };
  for (const [page, path] of Object.entries(expected)) {
    expect(publicDeploymentBasePath(page), page).toBe(path);
  }
  expect(publicAssetPath("//x/a.png", "/x/mobile-opening/")).toBe("/x/x/a.png");
  expect(publicAssetUrl("a b.png", "https://a.example/app/")).toBe(
    "https://a.example/app/a%20b.png",
  );
});

test("no asset name leads to another host or out of the release", () => {
  const escapes = [
    "https://evil.example/a.png",
    "javascript:alert(1)",
    "a/../../b",
    "..",
    "..?x",
    ".. ",
    "\\evil.example/x",
    "..\\b",
    "%2e%2E/b",
    "a/.%2e",
    "/\t/evil.example/x",
  ];
  for (const asset of escapes) {
    expect(() => publicAssetPath(asset, "/"), asset).toThrow(TypeError);
  }
  expect(publicAssetPath("a..b/...c", "/")).toBe("/a..b/...c");
});

test("the stable address follows the release that its base element pins", () => {
  root.setAttribute("data-tolvane-canonical-web", "");
  visit("/app/?room=1", { href: "/app/releases/42/mobile-opening/" });
  expect(publicDeploymentBasePath()).toBe("/app/");
  visit("/app/", { href: "/r42/mobile-opening/" });
  expect(publicDeploymentBasePath()).toBe("/r42/");
  for (const href of [
    "https://evil.example/r42/mobile-opening/",
    "/r42/other/",
    "/r42/mobile-opening/?x",
  ]) {
    visit("/app/", { href });
    expect(publicDeploymentBasePath(), href).toBe("/app/");
  }
  visit("/app/?miniapp=3.1.0", { href: "/r42/mobile-opening/" });
  expect(publicDeploymentBasePath()).toBe("/app/");
});

test("a mini-program page follows its base only when build, source and folder agree", () => {
  const source = "0123456789abcdef0123456789abcdef01234567";
  const href = "/pro/mini-12-01234567/app/mobile-opening/";
  const marks = { "data-tolvane-mini-build": "12", "data-tolvane-mini-source": source };
  const page = "/app/mobile-opening-v12/index.html";
  visit(page, { href, ...marks });
  expect(publicDeploymentBasePath()).toBe("/pro/mini-12-01234567/app/");
  visit(page, { href, ...marks, "data-tolvane-mini-build": "13" });
  expect(publicDeploymentBasePath()).toBe("/app/");
  visit(page, { href: href.replace("01234567", "89abcdef"), ...marks });
  expect(publicDeploymentBasePath()).toBe("/app/");
});
