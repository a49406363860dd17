import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import {
  serviceCapabilitySource,
  serviceLanguageCapabilities,
} from "./service-language-capabilities.ts";

const digestWithout = (omitted?: string) =>
  createHash("sha256")
    .update(
      JSON.stringify(serviceLanguageCapabilities, (key, value) =>
        key === omitted ? undefined : value,
      ),
    )
    .digest("hex");

test("the table is the one that its digests name", () => {
  expect(serviceCapabilitySource).toMatchObject({
    registrySha256: digestWithout("basis"),
    authoringSha256: digestWithout(),
  });
});
