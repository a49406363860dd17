import axe from "axe-core";
import type { Page } from "playwright";

/** Words that leave the screen, their box or their button, are broken, or lie on others. Runs in the page. */
function findMisfits(usersTexts: string[]): string[] {
  const SLACK_PX = 2;
  /** What lies over, or scrolls under, something else by design. */
  const LAYERS = "dialog, [role=dialog], .npc-card, .hex-plaza, #commentsScroll, .sample-rooms";
  const SIDEWAYS = ".hex-filters, .ambient-companion-controls";
  const modal = [...document.querySelectorAll(":modal")].at(-1);
  const walker = document.createTreeWalker(modal ?? document.body, NodeFilter.SHOW_TEXT);
  const seen: { words: string; element: Element; lines: DOMRect[] }[] = [];
  const found: string[] = [];

  function isCut(text: DOMRect, element: Element): boolean {
    const free = { x: false, y: false };
    // A font's own box is taller than its letters.
    const slackY = Math.max(SLACK_PX, Number.parseFloat(getComputedStyle(element).fontSize) * 0.4);
    const leaves = (box: DOMRect) =>
      (!free.x && (text.left < box.left - SLACK_PX || text.right > box.right + SLACK_PX)) ||
      (!free.y && (text.top < box.top - slackY || text.bottom > box.bottom + slackY));
    for (let box: Element | null = element; box; box = box.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(box);
      free.x ||= box.matches(SIDEWAYS);
      free.y ||= /auto|scroll/.test(overflowY);
      const holds = overflowX !== "visible" || box.matches("button:not(.ambient-joystick)");
      if (holds && leaves(box.getBoundingClientRect())) return true;
      if (box === modal) break;
    }
    return leaves(new DOMRect(0, 0, innerWidth, innerHeight));
  }

  /** Not so what is meant for screen readers alone, or lies under a sheet. */
  function isInSight(element: Element): boolean {
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
    for (let box: Element | null = element; box; box = box.parentElement) {
      if (box.clientWidth <= 1 && getComputedStyle(box).overflowX === "hidden") return false;
    }
    return !element.closest("[inert]");
  }

  const overlap = (a: DOMRect, b: DOMRect) =>
    Math.min(a.right, b.right) - Math.max(a.left, b.left) > SLACK_PX &&
    Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > Math.min(a.height, b.height) / 2;

  /** Narrow tiles break a word that is too long for them, without a hyphen. */
  function brokenWords(text: Node): string[] {
    const range = new Range();
    return Array.from(text.textContent!.matchAll(/\p{sc=Latin}+/gu))
      .filter(({ 0: word, index }) => {
        range.setStart(text, index);
        range.setEnd(text, index + word.length);
        return range.getClientRects().length > 1;
      })
      .map(([word]) => word);
  }

  const pen = document.createElement("canvas").getContext("2d")!;
  function isPlaceholderCut(input: HTMLInputElement): boolean {
    const { font, paddingLeft, paddingRight } = getComputedStyle(input);
    pen.font = font;
    const padding = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
    return pen.measureText(input.placeholder).width > input.clientWidth - padding;
  }

  for (const input of document.querySelectorAll<HTMLInputElement>("input:placeholder-shown")) {
    if (isInSight(input) && isPlaceholderCut(input)) found.push(`clipped: ${input.placeholder}`);
  }

  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const [words, element] = [node.textContent!.trim(), node.parentElement!];
    // What users wrote is of any length, and may be cut short.
    const areUsers = words.split(" · ").every((part) => usersTexts.includes(part));
    const isUsers = areUsers && !element.closest("[data-ui-text]");
    if (!words || isUsers || !isInSight(element)) continue;
    const range = new Range();
    range.selectNodeContents(node);
    if (isCut(range.getBoundingClientRect(), element)) found.push(`clipped: ${words}`);
    found.push(...brokenWords(node).map((word) => `broken: ${word}`));
    const lines = [...range.getClientRects()];
    const layer = (one: Element) => one.closest(LAYERS);
    for (const other of seen.filter((other) => layer(other.element) === layer(element))) {
      if (lines.some((line) => other.lines.some((theirs) => overlap(line, theirs)))) {
        found.push(`overlapping: ${words} / ${other.words}`);
      }
    }
    seen.push({ words, element, lines });
  }
  return found;
}

/** All that is shown or read aloud with a Chinese character in it. Runs in the page. */
function findHanTexts(): string[] {
  return [...document.body.querySelectorAll("*")]
    .filter((element) => element.checkVisibility({ visibilityProperty: true }))
    .flatMap((element) => [
      ...[...element.childNodes].map((node) => (node instanceof Text ? node.data : "")),
      ...["aria-label", "aria-valuetext", "title", "placeholder", "alt"].map(
        (name) => element.getAttribute(name) ?? "",
      ),
    ])
    .filter((text) => /\p{sc=Han}/u.test(text));
}

export const misfits = (page: Page, usersTexts: Iterable<string>) =>
  page.evaluate(findMisfits, [...usersTexts]);

/** The Chinese that is left when the `kept` texts are taken away. */
export async function strayChinese(page: Page, kept: Iterable<string>): Promise<string[]> {
  const longestFirst = [...kept]
    .filter((one) => /\p{sc=Han}/u.test(one))
    .sort((a, b) => b.length - a.length);
  const rest = (text: string) => longestFirst.reduce((left, one) => left.replaceAll(one, ""), text);
  return [...new Set(await page.evaluate(findHanTexts))]
    .filter((text) => /\p{sc=Han}/u.test(rest(text)))
    .filter((text) => !longestFirst.some((one) => text.length === 1 && one.startsWith(text)))
    .map((text) => `Chinese: ${text}`);
}

/** What axe holds to be serious or critical, by all its rules or by those named. */
export async function barriers(page: Page, rules?: string[]): Promise<string[]> {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(axe.source);
  const violations = await page.evaluate(async (runOnly) => {
    const { axe: inPage } = window as unknown as { axe: typeof axe };
    return (await inPage.run({ runOnly, resultTypes: ["violations"], preload: false })).violations;
  }, rules);
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, any }) => `${id}: ${target} ${any[0]?.message ?? ""}`),
    );
}
