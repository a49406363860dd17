import type { MessageFormatElement } from "@formatjs/icu-messageformat-parser";
import { parse, TYPE } from "@formatjs/icu-messageformat-parser";
import { hasExactKeys, isRecord } from "../lib/strict-records.ts";

/** A refusal of a release, a catalogue or a message; `message` is the code itself. */
export class CatalogReleaseError extends Error {
  override readonly name = "CatalogReleaseError";
  constructor(readonly code: string) {
    super(code);
  }
}

export type ParameterType = "string" | "number";
/** Parameter name → type; empty for a message without arguments. */
export type MessageParameters = Readonly<Record<string, ParameterType>>;
/** Namespace → message key → parameters. */
export type MessageDefinitions = Readonly<
  Record<string, Readonly<Record<string, MessageParameters>>>
>;

/** A row of the table of source texts. An alias is "ui." and the text as page code writes it. */
export type UiMessageRecord = readonly [
  key: string,
  source: string,
  parameters: MessageParameters,
  aliases: readonly [] | readonly [string],
];
export type UiMessageTable = readonly (readonly [
  namespace: string,
  rows: readonly UiMessageRecord[],
])[];

export interface CatalogResourceEntry {
  readonly namespace: string;
  readonly locale: string;
  readonly path: string;
  readonly sha256: string;
  readonly bytes: number;
  readonly sourceRevision: string;
}

export interface CatalogReleaseManifest {
  readonly schemaVersion: 1;
  readonly registryVersion: string;
  readonly releaseId: string;
  readonly scope: {
    readonly product: "tolvane";
    readonly environment: "local" | "dev" | "test" | "production";
    readonly channel: string;
  };
  readonly clientContract: { readonly min: number; readonly max: number };
  readonly modules: Readonly<Record<string, { readonly dependencies: readonly string[] }>>;
  readonly availableLocales: readonly string[];
  readonly resources: readonly CatalogResourceEntry[];
}

export interface MessageCatalog {
  schemaVersion: 1;
  releaseId: string;
  registryVersion: string;
  namespace: string;
  locale: string;
  sourceRevision: string;
  messages: Record<string, string>;
}

const RESERVED_NAMES = ["__proto__", "prototype", "constructor"];
const MANIFEST_MEMBERS = [
  "schemaVersion",
  "registryVersion",
  "releaseId",
  "scope",
  "clientContract",
  "modules",
  "availableLocales",
  "resources",
];
const RESOURCE_MEMBERS = ["namespace", "locale", "path", "sha256", "bytes", "sourceRevision"];
const ENVIRONMENTS = ["local", "dev", "test", "production"];

function requireThat(condition: unknown, code: string): asserts condition {
  if (!condition) throw new CatalogReleaseError(code);
}

const isSafeId = (value: unknown): value is string =>
  typeof value === "string" &&
  /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(value) &&
  !RESERVED_NAMES.includes(value);
const isSafeKey = (value: string) => /^[A-Za-z0-9][A-Za-z0-9._-]{0,255}$/.test(value);
const isLocaleId = (value: unknown): value is string =>
  typeof value === "string" && /^[a-z]{2,3}(?:-[A-Za-z0-9]{2,8})*$/.test(value);
export const isPositiveInteger = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1;
const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;

/** Of two lists without repeats. */
export const sameSet = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && new Set([...a, ...b]).size === a.length;

/** A JSON object taken as it is: a plain map without members under a reserved name. */
export function plainObject(
  value: unknown,
  code: string,
  members?: readonly string[],
): Record<string, unknown> {
  requireThat(isRecord(value), code);
  const prototype = Object.getPrototypeOf(value);
  requireThat(prototype === Object.prototype || prototype === null, code);
  requireThat(!RESERVED_NAMES.some((name) => Object.hasOwn(value, name)), code);
  requireThat(!members || hasExactKeys(value, members), code);
  return Object.assign(Object.create(null), value);
}

function plainList(value: unknown, code: string): unknown[] {
  requireThat(Array.isArray(value), code);
  for (let i = 0; i < value.length; i++) requireThat(i in value, code);
  return [...value];
}

/** Copies the release manifest, immutable, or throws the code of the rule that it breaks. */
export function validateCatalogManifest(
  input: unknown,
  clientContractVersion: unknown,
): CatalogReleaseManifest {
  const code = "manifest-invalid";
  const manifest = plainObject(input, code, MANIFEST_MEMBERS);
  const { registryVersion, releaseId } = manifest;
  requireThat(manifest.schemaVersion === 1, code);
  requireThat(isSafeId(registryVersion) && isSafeId(releaseId), code);
  const scope = plainObject(manifest.scope, code, ["product", "environment", "channel"]);
  const contract = plainObject(manifest.clientContract, code, ["min", "max"]);
  requireThat(scope.product === "tolvane" && isSafeId(scope.channel), code);
  requireThat(ENVIRONMENTS.includes(scope.environment as string), code);
  const { min, max } = contract;
  requireThat(isPositiveInteger(min) && isPositiveInteger(max) && min <= max, code);
  requireThat(
    isPositiveInteger(clientContractVersion) &&
      clientContractVersion >= min &&
      clientContractVersion <= max,
    "contract-incompatible",
  );
  const modules = readModules(manifest.modules, code);
  const availableLocales = plainList(manifest.availableLocales, code);
  requireThat(availableLocales.length > 0 && availableLocales.every(isLocaleId), code);
  requireThat(isDistinct(availableLocales), code);
  const resources = readResources(manifest.resources, {
    code,
    releaseId,
    locales: availableLocales as string[],
    namespaces: Object.keys(modules),
  });
  return Object.freeze({
    schemaVersion: 1,
    registryVersion,
    releaseId,
    scope: Object.freeze({ ...scope }) as CatalogReleaseManifest["scope"],
    clientContract: Object.freeze({ min, max }),
    modules,
    availableLocales: Object.freeze(availableLocales as string[]),
    resources,
  });
}

function readModules(input: unknown, code: string): CatalogReleaseManifest["modules"] {
  const source = plainObject(input, code);
  const names = Object.keys(source);
  requireThat(names.length > 0 && names.every(isSafeId), code);
  const modules: Record<string, { dependencies: readonly string[] }> = Object.create(null);
  for (const name of names) {
    const dependencies = plainList(
      plainObject(source[name], code, ["dependencies"]).dependencies,
      code,
    );
    requireThat(dependencies.every(isSafeId) && isDistinct(dependencies), code);
    requireThat(
      dependencies.every((other) => other !== name && names.includes(other as string)),
      code,
    );
    modules[name] = Object.freeze({ dependencies: Object.freeze(dependencies as string[]) });
  }
  refuseCycles(modules, code);
  return Object.freeze(modules);
}

function refuseCycles(modules: CatalogReleaseManifest["modules"], code: string): void {
  const path = new Set<string>();
  const finished = new Set<string>();
  const visit = (name: string) => {
    if (finished.has(name)) return;
    requireThat(!path.has(name), code);
    path.add(name);
    modules[name]?.dependencies.forEach(visit);
    path.delete(name);
    finished.add(name);
  };
  Object.keys(modules).forEach(visit);
}

function readResources(
  input: unknown,
  release: { code: string; releaseId: string; locales: string[]; namespaces: string[] },
): readonly CatalogResourceEntry[] {
  const { code, releaseId, locales, namespaces } = release;
  const list = plainList(input, code);
  requireThat(list.length === locales.length * namespaces.length, code);
  const pairs = new Set<string>();
  const revisions = new Map<string, string>();
  const resources = list.map((value) => {
    const item = plainObject(value, code, RESOURCE_MEMBERS);
    const { namespace, locale, path, sha256, bytes, sourceRevision } = item;
    requireThat(typeof namespace === "string" && namespaces.includes(namespace), code);
    requireThat(typeof locale === "string" && locales.includes(locale), code);
    requireThat(path === `releases/${releaseId}/${locale}/${namespace}.json`, code);
    requireThat(typeof sha256 === "string" && /^[0-9a-f]{64}$/.test(sha256), code);
    requireThat(isPositiveInteger(bytes) && isSafeId(sourceRevision), code);
    requireThat(!pairs.has(`${locale}/${namespace}`), code);
    pairs.add(`${locale}/${namespace}`);
    requireThat((revisions.get(namespace) ?? sourceRevision) === sourceRevision, code);
    revisions.set(namespace, sourceRevision);
    return Object.freeze({ namespace, locale, path, sha256, bytes, sourceRevision });
  });
  return Object.freeze(resources);
}

/** Throws unless `remote` may stand in for `baseline`; both are validated manifests. */
export function validateCatalogCompatibility(
  remote: CatalogReleaseManifest,
  baseline: CatalogReleaseManifest,
): void {
  requireThat(
    (["product", "environment", "channel"] as const).every(
      (member) => remote.scope[member] === baseline.scope[member],
    ),
    "scope-incompatible",
  );
  requireThat(remote.registryVersion === baseline.registryVersion, "registry-incompatible");
  const code = "baseline-incompatible";
  requireThat(
    remote.availableLocales.every((locale) => baseline.availableLocales.includes(locale)),
    code,
  );
  requireThat(sameSet(Object.keys(remote.modules), Object.keys(baseline.modules)), code);
  for (const [name, module] of Object.entries(remote.modules)) {
    requireThat(sameSet(module.dependencies, baseline.modules[name].dependencies), code);
  }
}

/** Copies the message definitions, immutable, checked against the release's namespaces. */
export function copyDefinitions(
  input: unknown,
  baseline: Pick<CatalogReleaseManifest, "modules">,
): MessageDefinitions {
  const code = "definitions-invalid";
  const source = plainObject(input, code);
  requireThat(sameSet(Object.keys(source), Object.keys(baseline.modules)), code);
  const seen = new Set<string>();
  const definitions: Record<string, Record<string, MessageParameters>> = Object.create(null);
  for (const namespace of Object.keys(source)) {
    const rows = plainObject(source[namespace], code);
    const copy: Record<string, MessageParameters> = Object.create(null);
    requireThat(Object.keys(rows).length > 0, code);
    for (const key of Object.keys(rows)) {
      requireThat(isSafeKey(key) && !seen.has(key), code);
      seen.add(key);
      const parameters = plainObject(rows[key], code);
      for (const [name, type] of Object.entries(parameters)) {
        requireThat(/^[A-Za-z_][A-Za-z0-9_]*$/.test(name), code);
        requireThat(type === "string" || type === "number", code);
      }
      copy[key] = Object.freeze(parameters) as MessageParameters;
    }
    definitions[namespace] = Object.freeze(copy);
  }
  return Object.freeze(definitions);
}

/** Throws "messages-incompatible" unless the text is a sound pattern for exactly these parameters. */
export function validateMessage(text: string, locale: string, params: MessageParameters): void {
  const code = "messages-incompatible";
  requireThat(text.trim() !== "" && !/<\/?[A-Za-z][\s\S]*>/.test(text), code);
  const used = new Set<string>();
  walkArguments(parseMessage(text, locale), params, used);
  requireThat(sameSet([...used], Object.keys(params)), code);
}

function parseMessage(text: string, locale: string): MessageFormatElement[] {
  try {
    return parse(text, { locale: new Intl.Locale(locale), requiresOtherClause: true });
  } catch {
    throw new CatalogReleaseError("messages-incompatible");
  }
}

function walkArguments(
  elements: readonly MessageFormatElement[],
  params: MessageParameters,
  used: Set<string>,
): void {
  const code = "messages-incompatible";
  for (const element of elements) {
    if (element.type === TYPE.literal || element.type === TYPE.pound) continue;
    requireThat(element.type !== TYPE.tag && Object.hasOwn(params, element.value), code);
    used.add(element.value);
    if (element.type === TYPE.argument) continue;
    const expected = element.type === TYPE.select ? "string" : "number";
    requireThat(params[element.value] === expected, code);
    if (element.type !== TYPE.select && element.type !== TYPE.plural) continue;
    for (const option of Object.values(element.options)) walkArguments(option.value, params, used);
  }
}

/** The exact text of a built-in catalogue, over which its size and digest are taken. */
export function catalogText(catalog: MessageCatalog): string {
  const { schemaVersion, releaseId, registryVersion, namespace, locale, sourceRevision, messages } =
    catalog;
  const record = { schemaVersion, releaseId, registryVersion, namespace, locale, sourceRevision };
  return `${JSON.stringify({ ...record, messages }, null, 2)}\n`;
}
