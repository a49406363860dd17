import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { sha256Hex } from "../../lib/digest.ts";
import type { LegalSection, TranslatedLegalDocument } from "./legal-document.ts";
import { legalDocuments } from "./legal-screen.ts";

const documents = ["CN", "GLOBAL"].flatMap(legalDocuments);
const read = (path: string) => readFileSync(new URL(path, import.meta.url), "utf8");
const digest = (text: string) => sha256Hex(new TextEncoder().encode(text));
const ids = (sections: LegalSection[]) =>
  sections.flatMap((section) => [section, ...section.paragraphs].map(({ id }) => id));

test("no two sections or paragraphs share an id", () => {
  const all = documents.flatMap(({ sections }) => ids(sections));
  expect(new Set(all).size).toBe(all.length);
  expect(all).toContain("legal.cn.privacy.s01.p01");
});

test.each(readdirSync(new URL("translations", import.meta.url)))(
  "%s was made from its source as that stands now",
  async (name) => {
    const record: TranslatedLegalDocument = JSON.parse(read(`translations/${name}`));
    const { sections } = documents.find(({ id }) => id === record.documentId)!;
    expect(record.sourceFileSha256).toBe(await digest(read(record.sourceFile)));
    expect(record.sourceContentSha256).toBe(await digest(JSON.stringify(sections)));
    expect(ids(record.sections)).toEqual(ids(sections));
  },
);
