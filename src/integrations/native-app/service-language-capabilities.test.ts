import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { readCatalogs, releaseFiles } from "../../../build/localization/catalogs.ts";
import {
  serviceCapabilitySource,
  serviceLanguageCapabilities,
} from "./service-language-capabilities.ts";

const digest = (text: string) => createHash("sha256").update(text).digest("hex");

test("the table names the published registry of languages and itself", () => {
  const registry = releaseFiles(readCatalogs()).get("registry.json")!;
  expect(serviceCapabilitySource).toMatchObject({
    registryVersion: JSON.parse(registry).version,
    registrySha256: digest(registry),
    authoringSha256: digest(JSON.stringify(serviceLanguageCapabilities)),
  });
});
