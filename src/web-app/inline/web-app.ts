import { mountProduct } from "../mount-product.ts";

/** Not built yet: the companion web app. So far its page only leads back to the rooms. */
const createCompanionApp = () => ({
  mount(element: HTMLElement) {
    element.hidden = false;
  },
});

void mountProduct(createCompanionApp);
