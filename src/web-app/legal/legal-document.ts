export interface LegalParagraph {
  id: string;
  /** Plain text; a line break in it is shown as one. */
  text: string;
}

export interface LegalSection {
  id: string;
  title: string;
  paragraphs: LegalParagraph[];
}

export interface LegalDocument {
  /** As "legal.cn.privacy"; the ids of its sections begin with it. */
  id: string;
  locale: string;
  title: string;
  /** Says of what date and standing the text is. */
  updated: string;
  sections: LegalSection[];
}

/** A section as it is written: its key, its heading and its paragraphs. */
export type SectionText = readonly [key: string, title: string, first: string, ...more: string[]];

/** Gives every section and paragraph its id, which others cite: add only at the end. */
export function legalSections(documentId: string, texts: readonly SectionText[]): LegalSection[] {
  return texts.map(([key, title, ...paragraphs]) => {
    const id = `${documentId}.${key}`;
    const numbered = (text: string, at: number) => ({
      id: `${id}.p${String(at + 1).padStart(2, "0")}`,
      text,
    });
    return { id, title, paragraphs: paragraphs.map(numbered) };
  });
}

/** A translation, with the digests of the source that it was made from. */
export interface TranslatedLegalDocument {
  schemaVersion: number;
  documentId: string;
  region: string;
  documentType: string;
  locale: string;
  sourceLocale: string;
  sourceVersion: string;
  /** Below this folder. */
  sourceFile: string;
  sourceFileSha256: string;
  /** Of the source's sections as JSON. */
  sourceContentSha256: string;
  status: string;
  /** A translation is shown only when all three hold; so far none does. */
  legalApproval: boolean;
  productEnabled: boolean;
  published: boolean;
  updatedDate: string | null;
  effectiveDate: string | null;
  title: string;
  updated: string;
  sections: LegalSection[];
  translationMethod?: string;
  translationReview: string;
}
