import { product } from "../../branding/product.ts";

/** Who stands behind the legal texts. All but the product are made up: a deployment sets its own. */
export const legalSettings = Object.freeze({
  chineseProduct: product.chineseName,
  englishProduct: product.englishName,
  cnOperator: "曜汀示例科技有限公司",
  cnContact: "service@tolvane.example",
  controller: "Tolvane Sample Limited",
  controllerInChinese: "曜汀示例有限公司",
  controllerAddress: "1 Sample Street, Sample City",
  globalContact: "support@tolvane.example",
  privacyContact: "privacy@tolvane.example",
  website: "www.tolvane.example",
});
