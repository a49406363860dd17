import { type LegalDocument, legalSections } from "../legal-document.ts";
import { legalSettings } from "../legal-settings.ts";

const { controller, controllerAddress, englishProduct, globalContact } = legalSettings;
const id = "legal.global.terms";

export const globalTerms: LegalDocument = {
  id,
  locale: "en-US",
  title: "Terms of Service",
  updated: "Sample text, not legally reviewed · 26 December 2026",
  sections: legalSections(id, [
    [
      "agreement",
      "1. Agreement",
      `These terms are an agreement between you and ${controller} on the use of ${englishProduct}.`,
    ],
    ["service-description", "2. The service", "You can browse, create and share virtual spaces."],
    [
      "accounts",
      "3. Accounts",
      "Keep your account safe. You can delete it under Me > Settings > Account & Security > Delete Account.",
    ],
    [
      "user-content",
      "4. Your content",
      "You keep the rights in your content and allow us to store and show it to provide the service.",
    ],
    [
      "ai-outputs",
      "5. AI outputs",
      "Generated results may be inaccurate. Exported photos, posters and videos of generated content carry a visible label and a metadata label, and the ordinary export offers no way to remove them. Screen recordings shorter than 2 seconds are not offered as exports of compliant video.",
    ],
    [
      "prohibited-use",
      "6. Prohibited use",
      "Post nothing unlawful, infringing or harassing, and do not disrupt the service.",
    ],
    [
      "intellectual-property",
      "7. Intellectual property",
      "The software and official material belong to us or our licensors.",
    ],
    [
      "third-party-services",
      "8. Third-party services",
      "Services of others, such as sign-in, have terms of their own.",
    ],
    [
      "availability",
      "9. Availability",
      "The service may change, or be interrupted for maintenance.",
    ],
    [
      "termination",
      "10. Termination",
      "You can leave at any time. We may suspend or close an account in serious breach of these terms.",
    ],
    ["disclaimers", "11. Disclaimers", "Spaces are illustrations, not building or safety advice."],
    [
      "liability",
      "12. Liability",
      "As far as the law allows, we are not liable for indirect losses.",
    ],
    [
      "governing-law",
      "13. Governing law",
      "The law of our registered seat applies, without lessening your rights as a consumer.",
    ],
    [
      "contact",
      "14. Contact",
      `Write to ${globalContact}, or to ${controller}, ${controllerAddress}.`,
    ],
  ]),
};
