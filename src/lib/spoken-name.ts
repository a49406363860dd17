let count = 0;

/**
 * Makes the words that a control shows a part of its name, after its `aria-label`: whoever steers
 * by voice calls a button by what they see on it.
 */
export function nameWithCaption(control: Element, ...caption: Element[]): void {
  const parts = [control, ...caption];
  for (const part of parts) part.id ||= `named-${++count}`;
  control.setAttribute("aria-labelledby", parts.map(({ id }) => id).join(" "));
}
