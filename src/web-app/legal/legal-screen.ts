import { cnPrivacy } from "./documents/cn-privacy.ts";
import { cnTerms } from "./documents/cn-terms.ts";
import { globalPrivacy } from "./documents/global-privacy.ts";
import { globalTerms } from "./documents/global-terms.ts";
import type { LegalDocument } from "./legal-document.ts";

export const legalDocuments = (region: string): LegalDocument[] =>
  region === "CN" ? [cnPrivacy, cnTerms] : [globalPrivacy, globalTerms];

function element(tag: string, members: Partial<HTMLElement>, ...children: (Node | string)[]) {
  const made = Object.assign(document.createElement(tag), members);
  made.append(...children);
  return made;
}

/** The region's documents, each folded under its title. Every id is an anchor that a link can name. */
export function renderLegalDocuments(region: string): HTMLElement[] {
  return legalDocuments(region).map(({ id, locale, title, updated, sections }) =>
    element(
      "details",
      { id, lang: locale, className: "legal-document" },
      element("summary", {}, title),
      element("small", {}, updated),
      ...sections.flatMap((section) => [
        element("h2", { id: section.id }, section.title),
        ...section.paragraphs.map((paragraph) =>
          element("p", { id: paragraph.id }, paragraph.text),
        ),
      ]),
    ),
  );
}
