import { sendPageEvent } from "./page-events.ts";
import { whenIdle } from "./yielding.ts";

/** A part of the page whose code comes after the first picture. */
export interface LatePart<Part> {
  /** Undefined until it has been made. */
  readonly made: Part | undefined;
  /** Makes it now if need be; fails when its code doesn't come, which a later call may change. */
  get(): Promise<Part>;
  /**
   * The same for a press. While the code is on its way `control` shows that it is busy; when it
   * doesn't come, `say` tells the visitor, `late-part-lost` the page, and the answer is undefined.
   */
  forPress(control: Element, say: (text: string) => void): Promise<Part | undefined>;
}

const awaited: (() => Promise<unknown>)[] = [];
/** A page that is never idle makes its late parts all the same. */
const IDLE_WAIT_MS = 2_000;

/** `make` imports the code and runs once, unless it fails. */
export function latePart<Part>(make: () => Promise<Part>): LatePart<Part> {
  let made: Part | undefined;
  let making: Promise<Part> | undefined;
  const get = () => {
    making ??= make().then(
      (part) => (made = part),
      (error) => {
        making = undefined;
        throw error;
      },
    );
    return making;
  };
  awaited.push(get);
  return {
    get made() {
      return made;
    },
    get,
    async forPress(control, say) {
      // At once: a phone brings up its keyboard only for a field that is focused within the press.
      if (made) return made;
      control.ariaBusy = "true";
      const part = await get().catch(() => {
        say("加载失败，请重试");
        sendPageEvent("marquil:late-part-lost");
      });
      control.ariaBusy = null;
      return part ?? undefined;
    },
  };
}

/**
 * Makes all late parts, one by one. For the time after the first picture. A part whose code doesn't
 * come is left to the next call.
 */
export async function makeLateParts(): Promise<void> {
  for (const make of awaited.splice(0)) {
    await whenIdle(IDLE_WAIT_MS);
    await make().catch(() => awaited.push(make));
  }
}
