import { readFileSync } from "node:fs";
import { posix, resolve } from "node:path";
import { product } from "../src/branding/product.ts";
import { deploymentOrigins } from "../src/distribution/deployment-origins.ts";
import { resolveDistribution } from "../src/distribution/distributions.ts";
import {
  type BundleSettings,
  bundleClassic,
  bundleInlineModule,
  bundleStyles,
  repository,
} from "./bundle.ts";
import { type Catalogs, readCatalogs, translations } from "./localization/catalogs.ts";
import { type InlineKind, renderPage } from "./page-template.ts";
import { openingStyles, type SitePage } from "./site.ts";

/** The scripts that the opening page asks for at once, as paths from the site's root. */
export interface PreloadedScripts {
  first: readonly string[];
  /** Large, and needed only later: they must not take the line from the first. */
  rest: readonly string[];
  /** What comes later, if at all; see `preloadScripts`. */
  late: Readonly<Record<string, readonly string[]>>;
}

/** Builds pages from their templates; what several pages hold is built once. */
export function createPageBuilder(scripts: PreloadedScripts, settings: BundleSettings) {
  const inlined = new Map<string, Promise<string>>();
  const catalogs = readCatalogs();

  const buildInline = (kind: InlineKind, path: string, folder: string): Promise<string> => {
    if (kind === "style") return bundleStyles([path], `${folder}page.css`);
    if (kind === "module") return bundleInlineModule(path, folder, settings);
    return bundleClassic(path, settings);
  };

  return (output: string, page: SitePage): Promise<string> => {
    const folder = page.base ?? `${posix.dirname(output)}/`;
    const template = forDistribution(read(page.template), settings);
    return renderPage(template, page.template, {
      variant: page.variant,
      base: page.base && `/${page.base}`,
      locale: page.locale,
      preloads: preloads(scripts, folder, settings),
      readMarkup: read,
      writeMessage: (key) => messageMarkup(catalogs, key, page.locale),
      buildInline(kind, path) {
        const key = `${path} ${folder}`;
        if (!inlined.has(key)) inlined.set(key, buildInline(kind, path, folder));
        return inlined.get(key)!;
      },
    });
  };
}

/** Templates speak of the product as the CN website does. */
function forDistribution(template: string, { constants }: BundleSettings): string {
  const id = constants?.__MARQUIL_DISTRIBUTION__ as string | undefined;
  const { displayName, language } = resolveDistribution(id);
  return template
    .replace(product.description["zh-CN"], product.description[language])
    .replaceAll(product.displayName, displayName);
}

const read = (source: string) => readFileSync(resolve(repository, source), "utf8");

function messageMarkup(catalogs: Catalogs, key: string, only?: string): string {
  const all = translations(catalogs, key);
  const own = all.find(({ locale }) => locale === only);
  return (
    own?.text ?? all.map(({ locale, text }) => `<p lang="${locale}">${text}</p>`).join("\n    ")
  );
}

/** Names what the page needs first, and the store that its first room's files will come from. */
function preloads(
  { first, rest, late }: PreloadedScripts,
  folder: string,
  { origins }: BundleSettings,
): string {
  const { cnModelStore } = { ...deploymentOrigins, ...origins };
  const store = `<link rel="preconnect" href="${cnModelStore}" crossorigin>`;
  const styles = `<link rel="preload" as="style" href="./${posix.basename(openingStyles.output)}">`;
  const link = (script: string, priority = "") => {
    const href = posix.relative(folder, script);
    return `<link rel="modulepreload"${priority} href="${href.startsWith(".") ? href : `./${href}`}">`;
  };
  const links = [
    ...first.map((script) => link(script)),
    ...rest.map((script) => link(script, ' fetchpriority="low"')),
    ...Object.entries(late).map(([part, scripts]) => {
      const list = scripts.map((script) => link(script, ' fetchpriority="low"'));
      return `<template data-scripts="${part}">${list.join("")}</template>`;
    }),
  ];
  return [store, styles, ...links].join("\n    ");
}
