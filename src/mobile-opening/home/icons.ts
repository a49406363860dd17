const SVG = "http://www.w3.org/2000/svg";

/** One of the icons drawn in `home.html`, by its name there without "icon-". */
export function createIcon(name: string): SVGSVGElement {
  const icon = document.createElementNS(SVG, "svg");
  icon.setAttribute("class", "icon");
  icon.setAttribute("aria-hidden", "true");
  const use = document.createElementNS(SVG, "use");
  use.setAttribute("href", `#icon-${name}`);
  icon.append(use);
  return icon;
}
