import { OPENING_STYLES, type StylesScope } from "../opening-styles.ts";

/**
 * Starts the start-up overlay once it can look right. A script element does it, so that the launch
 * cover hears of a failed load; without its stylesheet the page fails anyway.
 */
const start = () => {
  const script = document.createElement("script");
  script.type = "module";
  script.src = "./startup-entry-delivery.js";
  document.head.append(script);
};

Promise.resolve((window as StylesScope)[OPENING_STYLES]).then(start, () => {});
