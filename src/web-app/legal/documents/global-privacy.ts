import { type LegalDocument, legalSections } from "../legal-document.ts";
import { legalSettings } from "../legal-settings.ts";

const {
  controller,
  controllerAddress,
  controllerInChinese,
  englishProduct,
  globalContact,
  privacyContact,
  website,
} = legalSettings;
const id = "legal.global.privacy";

export const globalPrivacy: LegalDocument = {
  id,
  locale: "en-US",
  title: "Privacy Policy",
  updated: "Sample text, not legally reviewed · 26 December 2026",
  sections: legalSections(id, [
    [
      "introduction",
      "1. Introduction",
      `This policy explains what ${englishProduct} does with your personal data. You can browse public spaces without an account.`,
    ],
    [
      "controller-contact",
      "2. Controller and contact",
      `The controller is ${controller} (${controllerInChinese}), ${controllerAddress}. Write to ${privacyContact} about privacy and to ${globalContact} about anything else.`,
    ],
    [
      "data-collected",
      "3. Data we collect",
      "Data category: Account\nExamples: e-mail address, sign-in identifier, name, picture\nPurpose: to create and protect your account\nLinked status: linked to you\nRetention: until you delete the account\nProvider / processor note: your sign-in provider confirms who you are",
      "Data category: Content\nExamples: spaces, comments, favourites\nPurpose: to show them to you and to others\nLinked status: linked to you\nRetention: until you delete them",
      "Data category: Usage\nExamples: features used, device model\nPurpose: to improve the service, only with your consent\nLinked status: linked to your device\nRetention: twelve months\nProvider / processor note: processed by an analytics provider",
    ],
    [
      "sensitive-data",
      "4. Sensitive data",
      "We use your location only when you ask for nearby spaces. Please put no sensitive data into what you publish.",
    ],
    [
      "ai-processing",
      "5. AI processing",
      "Texts and pictures that you submit for generation are processed to make the result you asked for.",
    ],
    [
      "data-use",
      "6. How we use data",
      "To provide the service.",
      "To keep it safe from abuse.",
      "To meet legal duties.",
    ],
    [
      "providers",
      "7. Service providers",
      "Hosting, sign-in, push and analytics providers process data on our instructions. We do not sell personal data.",
    ],
    [
      "international-transfers",
      "8. International transfers",
      "Where data leaves your country, we apply the safeguards that the law requires.",
    ],
    [
      "retention-deletion",
      "9. Retention and deletion",
      "We delete or anonymise data once it is no longer needed, unless the law makes us keep it.",
    ],
    [
      "user-rights",
      "10. Your rights",
      "Access your data and receive a copy.",
      "Have it corrected or deleted.",
      "Object to processing, or withdraw consent.",
      "Complain to a supervisory authority.",
    ],
    [
      "children",
      "11. Children",
      "The service is not meant for children under thirteen, or under the higher age that your country sets.",
    ],
    [
      "security",
      "12. Security",
      "Data is encrypted in transit, and only those who need it have access.",
    ],
    ["changes", "13. Changes", `We announce material changes in the app and at ${website}.`],
  ]),
};
