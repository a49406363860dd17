/**
 * Asks at once for all scripts of a part of the page that comes late: left to itself, the browser
 * learns of a script's imports only when that script has arrived. The build lists them in the head.
 */
export function preloadScripts(part: "planet" | "presence"): void {
  const list = document.querySelector<HTMLTemplateElement>(`template[data-scripts="${part}"]`);
  if (list) document.head.append(list.content);
}
