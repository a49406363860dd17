import { baselineManifest, bundledCatalogs, catalogDefinitions } from "virtual:catalog-release";
import { catalogText, type MessageCatalog } from "./catalog-format.ts";
import { createCatalogReleaseLoader } from "./catalog-release.ts";

/** One catalogue that is part of the app; fails for a namespace or locale that it lacks. */
export async function loadBundledCatalog(
  namespace: string,
  locale: string,
  signal?: AbortSignal,
): Promise<MessageCatalog> {
  signal?.throwIfAborted();
  const load = bundledCatalogs[namespace]?.[locale];
  if (!load) throw new Error(`No catalogue for ${namespace} in ${locale}`);
  const { default: catalog } = await load();
  signal?.throwIfAborted();
  return catalog;
}

const loader = createCatalogReleaseLoader({
  baselineManifest,
  definitions: catalogDefinitions,
  clientContractVersion: 1,
  allowBundledWithoutWebCrypto: true,
  loadBaselineResource: async ({ namespace, locale }, signal) =>
    new TextEncoder().encode(catalogText(await loadBundledCatalog(namespace, locale, signal))),
});

/** Every message of a locale by its key, for texts that the phone shell shows. */
export const loadPublishedUiMessages = loader.loadMessages;
