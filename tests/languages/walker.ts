import type { Page } from "playwright";
import type { TestSite, VisitOptions } from "../harness/built-site.ts";
import { chooseLanguage } from "../harness/room-page.ts";
import { barriers, misfits, strayChinese } from "./flaws.ts";

const GERMAN = "de-DE";
const LOCALES = [GERMAN, "pt-BR", "th-TH", "ja-JP"];
/** The other rules find the same in every language. */
const RULES_OF_WORDING = ["label-content-name-mismatch"];

/** The same in every language: the brand, and the mainland's label for generated content. */
const KEPT_CHINESE = ["曜汀", "可能含AI生成内容"];

export interface Walker {
  site: TestSite;
  /** A narrow phone's page, in German. */
  visit(path: string, options?: VisitOptions): Promise<Page>;
  /** Waits for `shown`, and examines the screen in every language. */
  look(page: Page, screen: string, shown: string): Promise<void>;
  /** The same in German alone, for what differs in colour or state and not in its words. */
  glance(page: Page, screen: string, shown: string): Promise<void>;
}

export interface Findings {
  flaw(line: string): void;
  picture?(page: Page, name: string): Promise<unknown>;
}

/** Words are judged, not pictures, which are slow to draw in software. Runs in the page. */
function drawNothing(): void {
  const gl = WebGL2RenderingContext.prototype;
  gl.drawElements = gl.drawArrays = gl.drawElementsInstanced = gl.drawArraysInstanced = () => {};
}

async function speak(page: Page, locale: string): Promise<void> {
  await chooseLanguage(page, locale);
  await page.locator(`html[lang="${locale}"]`).waitFor({ state: "attached" });
  await page.evaluate(async () => {
    await new Promise(requestAnimationFrame);
    for (const animation of document.getAnimations()) {
      const ends = animation.effect?.getTiming().iterations !== Infinity;
      if (ends && animation.playState === "running") animation.finish();
    }
  });
}

export function createWalker(site: TestSite, findings: Findings): Walker {
  // What users wrote reaches the page as JSON.
  const usersTexts = new Set(KEPT_CHINESE);
  const keep = (_: string, value: unknown) => {
    if (typeof value === "string") usersTexts.add(value);
    return value;
  };
  JSON.stringify(site.world, keep);

  async function prepare(page: Page) {
    page.on("response", async (response) => {
      if (!response.headers()["content-type"]?.includes("json")) return;
      // An answer may be cut off, or its page gone.
      await response
        .text()
        .then((text) => JSON.parse(text, keep))
        .catch(() => {});
    });
    await page.setViewportSize({ width: 320, height: 568 });
    await page.emulateMedia({ reducedMotion: "reduce" });
    await page.addInitScript(drawNothing);
  }

  async function examine(page: Page, screen: string, shown: string, locales: string[]) {
    const target = page.locator(shown).first();
    await target.waitFor();
    for (const locale of locales) {
      await speak(page, locale);
      // What is read anew in each language is away until its answer comes.
      await target.waitFor();
      const flaws = await misfits(page, usersTexts);
      // Japanese shares its characters; a text without a message shows in the other two as well.
      if (locale !== "ja-JP") flaws.push(...(await strayChinese(page, usersTexts)));
      await findings.picture?.(page, `${screen}-${locale}`);
      flaws.push(...(await barriers(page, locale === GERMAN ? undefined : RULES_OF_WORDING)));
      if (!(await target.isVisible())) flaws.push("gone before it was examined");
      for (const flaw of flaws) findings.flaw(`${screen}, ${locale}, ${flaw}`);
    }
    await speak(page, GERMAN);
  }

  return {
    site,
    visit: (path, options) =>
      site.visit(path, { locale: GERMAN, savesData: true, before: prepare, ...options }),
    look: (page, screen, shown) => examine(page, screen, shown, LOCALES),
    glance: (page, screen, shown) => examine(page, screen, shown, [GERMAN]),
  };
}
