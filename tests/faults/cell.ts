import type { Page } from "playwright";
import type { Fault } from "../../sample-world/server/faults.ts";
import { tapOutputs } from "../harness/audio-taps.ts";
import type { TestSite } from "../harness/built-site.ts";
import { touch } from "../harness/finger.ts";
import { pathOf, type Wanted } from "./requests.ts";

export const FAULTS = [
  404,
  500,
  "hotel",
  "cut",
  "flip",
  "stall",
  "drop",
] as const satisfies Fault[];

/** Longer than any deadline of the page, ms. */
const PATIENCE = 120_000;
/** Longer than a sound is waited for, ms. */
const SILENCE = 20_000;
const BETWEEN_PRESSES = 3000;
const HAN = /\p{Script=Han}/u;

/** What the page says is missing, and the buttons that bring it back. */
const OFFERS = "#retryRoom, #retryLighting, .hex-feedback button";
/** Where a card tells how it goes with a motion or a dance. */
const CARDS = ":is(.npc-card, .home-dance-picker) [role=status]";
/** These are asked for again where they were asked for: they have no such button but their own. */
const FAILURES = `${OFFERS}, #musicToggle[data-state="error"], ${CARDS}:not(:empty, [data-ui-text="准备中…"])`;
const SENTENCES = `#loading, #retryRoom, .lighting-status, #toast.show, ${CARDS}, .opening-catalog-notice, .hex-feedback`;

interface Sight {
  isThere: boolean;
  /** A button to try again can be pressed. */
  hasOffer: boolean;
  isBlank: boolean;
  sentences: string[];
}

async function look(page: Page, { isThere }: Wanted): Promise<Sight> {
  return page.evaluate(
    ([isThere, sentences, offers]) => {
      const isSeen = (element: Element) =>
        element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
      const read = [...document.querySelectorAll<HTMLElement>(sentences)]
        .filter(isSeen)
        // biome-ignore lint/performance/useDomNodeTextContent: that has what is hidden inside as well
        .map((element) => element.innerText.trim())
        .filter(Boolean);
      const canvas = [...document.querySelectorAll("#viewport canvas, .style-sphere-canvas")];
      return {
        // biome-ignore lint/security/noGlobalEval: the table's own expressions
        isThere: Boolean(eval(isThere)),
        hasOffer: [...document.querySelectorAll(offers)].some(
          (button) => isSeen(button) && !button.matches(":disabled"),
        ),
        isBlank: read.length === 0 && !canvas.some(isSeen),
        sentences: read,
      };
    },
    [isThere, SENTENCES, FAILURES] as const,
  );
}

/**
 * Waits as long as a patient visitor, who presses now and then where nobody tells of a fault, and says
 * what there is to be seen then.
 */
async function settle(
  page: Page,
  wanted: Wanted,
  until: (sight: Sight) => boolean,
  patience = PATIENCE,
) {
  const end = Date.now() + patience;
  for (;;) {
    const sight = await look(page, wanted);
    if (until(sight) || Date.now() > end) return sight;
    await page.waitForTimeout(wanted.isQuiet ? BETWEEN_PRESSES : 300);
    if (wanted.isQuiet) await wanted.ask?.(page);
  }
}

/** Without a graphics card most of a visit's time would go into frames that nobody looks at. */
function drawSeldom() {
  window.requestAnimationFrame = (callback) =>
    Number(setTimeout(() => callback(performance.now()), 150));
  window.cancelAnimationFrame = clearTimeout;
}

/** Counts what sounds once and ends, as the interface's sounds do. Runs in the page. */
function countShortSounds() {
  const counted = Object.assign(window, { shortSounds: 0 });
  const { start } = AudioBufferSourceNode.prototype;
  AudioBufferSourceNode.prototype.start = function (...when) {
    if (!this.loop) counted.shortSounds += 1;
    start.apply(this, when);
  };
}

async function ask(page: Page, wanted: Wanted): Promise<void> {
  if (!wanted.ask) return;
  if (!wanted.onPlanet) await page.locator('#viewport[data-load-state="ready"]').waitFor();
  await wanted.ask(page);
}

/** Visits with one kind of answer spoilt, and lists what a visitor would hold against the page. */
export async function tryFault(site: TestSite, wanted: Wanted, fault: Fault): Promise<string[]> {
  const flaws: string[] = [];
  const mend = site.faults.add(wanted.pattern, fault);
  const page = await site.visit(pathOf(wanted), {
    locale: "de-DE",
    savesData: !wanted.spendsData,
    onPlanet: wanted.onPlanet,
    async before(page) {
      for (const script of [tapOutputs, countShortSounds, drawSeldom])
        await page.addInitScript(script);
    },
  });
  const expectBack = async (step: string) => {
    const { isThere, sentences } = await settle(page, wanted, (sight) => sight.isThere);
    if (!isThere) flaws.push(`still missing after ${step}: ${sentences.join(", ")}`);
  };
  try {
    await ask(page, wanted).catch((error) => flaws.push(`can't ask: ${firstLine(error)}`));
    const isSettled = ({ isThere, hasOffer }: Sight) => isThere || hasOffer;
    const sight = await settle(page, wanted, isSettled, wanted.isQuiet && SILENCE);
    if (sight.isBlank) flaws.push("blank");
    if (!sight.isThere && !sight.sentences.length && !wanted.isQuiet)
      flaws.push("missing without a word");
    const foreign = sight.sentences.find((sentence) => HAN.test(sentence));
    if (foreign) flaws.push(`speaks Chinese: ${foreign}`);
    mend();
    if (!sight.isThere) {
      // The page takes a press that comes at once for the other half of the last.
      await page.waitForTimeout(600);
      // A first room that fails leads to the planet, which covers the room's own button.
      const back = page.locator(".plaza-active .hex-back");
      if (!wanted.onPlanet && (await back.count())) await touch(back);
      const offers = page.locator(`:is(${OFFERS}):visible:enabled`);
      if (await offers.count()) await touch(offers.first());
      else await wanted.ask?.(page);
      await expectBack("trying again");
    }
    await page.reload();
    await ask(page, wanted);
    await expectBack("a reload");
  } catch (error) {
    flaws.push(firstLine(error));
  } finally {
    mend();
    flaws.push(...site.errors.splice(0));
    await site.endVisits();
  }
  return flaws;
}

const firstLine = (error: unknown) => String(error).split("\n")[0];
