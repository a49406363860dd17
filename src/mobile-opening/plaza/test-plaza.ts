import { onTestFinished, vi } from "vitest";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import { createHexPlaza, type HexPlazaOptions } from "./hex-plaza.ts";
import { createStyleSphere } from "./sphere/style-sphere.ts";

/** Room `r3` is "Room 3". Even rooms are sunlit, and every third is a dream. */
export function testRooms(count: number): RoomEntry[] {
  return Array.from({ length: count }, (_, at) => {
    const element_ids = [at % 2 ? "forest" : "sunlit", ...(at % 3 ? [] : ["dream"])];
    const community = { elements: { element_ids }, location: null, comments: [] };
    const id = `r${at}`;
    return { id, publicationId: id, title: `Room ${at}`, community } as unknown as RoomEntry;
  });
}

export const refuseWebGl = () => {
  throw new Error("No WebGL");
};

/** Ten frames a second: software takes up to half a second for each picture of the planet. */
function drawSeldom() {
  vi.stubGlobal("requestAnimationFrame", (draw: FrameRequestCallback) =>
    setTimeout(() => draw(performance.now()), 100),
  );
  vi.stubGlobal("cancelAnimationFrame", clearTimeout);
}

/** A plaza in a phone's frame, on a clock that the test drives. Unless asked for, it has no WebGL. */
export function startTestPlaza({
  rooms = testRooms(30),
  webgl = false,
  ...options
}: Partial<HexPlazaOptions> & { rooms?: RoomEntry[]; webgl?: boolean } = {}) {
  vi.useFakeTimers();
  if (webgl) drawSeldom();
  const host = document.createElement("main");
  host.style.cssText = "position: relative; width: 390px; height: 844px";
  host.innerHTML = '<section class="space"></section><style>.hex-sky { height: 100% }</style>';
  document.body.append(host);
  const plaza = createHexPlaza({
    host,
    onEnter: async () => true,
    sphereFactory: (own) =>
      createStyleSphere(webgl ? own : { ...own, rendererFactory: refuseWebGl }),
    ...options,
  });
  onTestFinished(() => {
    plaza.destroy();
    host.remove();
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  plaza.setRooms(rooms);
  const find = <Found extends HTMLElement = HTMLButtonElement>(selector: string) =>
    host.querySelector<Found>(selector)!;
  const send = (event: Event) => find(".hex-surface").dispatchEvent(event);
  return {
    plaza,
    host,
    find,
    says: find(".hex-plaza").dataset,
    send,
    press: (key: string) => send(new KeyboardEvent("keydown", { key })),
    /** Presses a button whose panel's code may have to come first. */
    async openPanel(selector: string) {
      find(selector).click();
      await vi.dynamicImportSettled();
    },
    pass: (ms: number) => vi.advanceTimersByTimeAsync(ms),
  };
}
