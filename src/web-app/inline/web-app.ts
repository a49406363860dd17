import { buildDistribution } from "../../distribution/build-distribution.ts";
import { renderLegalDocuments } from "../legal/legal-screen.ts";
import { mountProduct } from "../mount-product.ts";

/** Of the companion web app this page has the legal documents; its screens are another product's. */
const createCompanionApp = () => ({
  mount(element: HTMLElement) {
    element.querySelector("h1")?.after(...renderLegalDocuments(buildDistribution.region));
    element.hidden = false;
  },
});

void mountProduct(createCompanionApp);
