import { createHash } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type MessageFormatElement, parse, TYPE } from "@formatjs/icu-messageformat-parser";
import {
  type CatalogReleaseManifest,
  catalogText,
  type MessageCatalog,
  type MessageDefinitions,
  type MessageParameters,
} from "../../src/localization/catalog-format.ts";
import { supportedLocales } from "../../src/localization/locales.ts";
import { namespaces, release } from "./namespaces.ts";

const FOLDER = join(import.meta.dirname, "../../src/localization/catalogs");

/** Key → text of one namespace in one locale, in catalogue order. */
export type Messages = Record<string, string>;

export interface Catalogs {
  /** Namespaces that have a folder. A locale missing from one is an error, not a smaller release. */
  namespaces: string[];
  messages(namespace: string, locale: string): Messages;
  definitions: MessageDefinitions;
  /** Text in alias form (the zh-CN source with bare `{name}` placeholders) → key. */
  aliases: Map<string, string>;
  /** Key → namespace. */
  owner: Map<string, string>;
}

export function readCatalogs(folder = FOLDER): Catalogs {
  const path = (namespace: string, locale: string) => join(folder, namespace, `${locale}.json`);
  const written = namespaces.filter(({ name }) => existsSync(join(folder, name)));
  const held = new Map<string, Messages>();
  const messages = (namespace: string, locale: string) => {
    const file = path(namespace, locale);
    if (!held.has(file)) held.set(file, JSON.parse(readFileSync(file, "utf8")));
    return held.get(file)!;
  };
  const definitions: Record<string, Record<string, MessageParameters>> = {};
  const aliases = new Map<string, string>();
  const owner = new Map<string, string>();
  for (const { name, aliased, unaliased } of written) {
    const rows: Record<string, MessageParameters> = (definitions[name] = {});
    for (const [key, text] of Object.entries(messages(name, "zh-CN"))) {
      rows[key] = readParameters(text);
      owner.set(key, name);
      const alias = aliasForm(text);
      const findable = (!aliased || aliased.includes(key)) && !unaliased?.includes(key);
      if (findable && !aliases.has(alias)) aliases.set(alias, key);
    }
  }
  return { namespaces: written.map(({ name }) => name), messages, definitions, aliases, owner };
}

/** One message in every language. */
export function translations({ owner, messages }: Catalogs, key: string) {
  const namespace = owner.get(key);
  if (!namespace) throw new Error(`No message ${key}`);
  return supportedLocales.map((locale) => ({ locale, text: messages(namespace, locale)[key] }));
}

function readParameters(text: string): MessageParameters {
  const parameters: Record<string, "string" | "number"> = {};
  const walk = (elements: MessageFormatElement[]) => {
    for (const element of elements) {
      if (element.type === TYPE.literal || element.type === TYPE.pound) continue;
      if (element.type === TYPE.tag) continue;
      const isText = element.type === TYPE.argument || element.type === TYPE.select;
      if (!isText) parameters[element.value] = "number";
      else parameters[element.value] ??= "string";
      if (element.type === TYPE.select || element.type === TYPE.plural) {
        for (const option of Object.values(element.options)) walk(option.value);
      }
    }
  };
  walk(parse(text));
  return parameters;
}

/** The source text as page code writes it: formatted arguments are reduced to their names. */
export function aliasForm(text: string): string {
  return text.replace(/\{\s*(\w+)\s*,[^{}]*\}/g, "{$1}");
}

const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

function sourceRevision(catalogs: Catalogs, namespace: string): string {
  const fixed = namespaces.find(({ name }) => name === namespace)?.sourceRevision;
  return fixed ?? sha256(JSON.stringify(catalogs.messages(namespace, "zh-CN")));
}

export function messageCatalog(
  catalogs: Catalogs,
  namespace: string,
  locale: string,
): MessageCatalog {
  return {
    schemaVersion: 1,
    releaseId: release.releaseId,
    registryVersion: release.registryVersion,
    namespace,
    locale,
    sourceRevision: sourceRevision(catalogs, namespace),
    messages: catalogs.messages(namespace, locale),
  };
}

export function releaseManifest(catalogs: Catalogs): CatalogReleaseManifest {
  return {
    schemaVersion: 1,
    registryVersion: release.registryVersion,
    releaseId: release.releaseId,
    scope: release.scope,
    clientContract: release.clientContract,
    modules: Object.fromEntries(catalogs.namespaces.map((name) => [name, { dependencies: [] }])),
    availableLocales: supportedLocales,
    resources: supportedLocales.flatMap((locale) =>
      catalogs.namespaces.map((namespace) => {
        const text = catalogText(messageCatalog(catalogs, namespace, locale));
        return {
          namespace,
          locale,
          path: `releases/${release.releaseId}/${locale}/${namespace}.json`,
          sha256: sha256(text),
          bytes: Buffer.byteLength(text),
          sourceRevision: sourceRevision(catalogs, namespace),
        };
      }),
    ),
  };
}

/** The files of the published release, by their path below `localization/`. */
export function releaseFiles(catalogs: Catalogs): Map<string, string> {
  const manifest = releaseManifest(catalogs);
  const files = new Map<string, string>();
  for (const { namespace, locale, path } of manifest.resources) {
    files.set(path, catalogText(messageCatalog(catalogs, namespace, locale)));
  }
  files.set("manifest.json", `${JSON.stringify(manifest, null, 2)}\n`);
  const registry = {
    schemaVersion: 1,
    version: release.registryVersion,
    locales: supportedLocales,
  };
  files.set("registry.json", `${JSON.stringify(registry, null, 2)}\n`);
  return files;
}
