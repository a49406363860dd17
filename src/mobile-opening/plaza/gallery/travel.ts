import { mark } from "../elements.ts";
import { reducedMotion } from "../plaza-state.ts";
import { offsetForCell, type Point } from "./hex-geometry.ts";
import { advanceMotion, distanceBetween, moveTo, snapToCell } from "./hex-motion.ts";
import type { Honeycomb } from "./honeycomb.ts";
import type { PlazaView } from "./plaza-view.ts";

const ZOOM_MS = 640;
const FLIGHT_MS = 860;
const FLIGHT_ARC_PX = 28;
const WHEEL_REST_MS = 160;

/** Something that takes a fixed time; `draw` gets its eased progress, exactly 1 at the end. */
interface Tween {
  start: number;
  duration: number;
  draw(progress: number): void;
}

export const easeInOut = (t: number) => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2);

/** The way from one offset to another, bowed sideways by `arc`. */
function bowed(from: Point, to: Point, arc: number, progress: number): Point {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const bow = (arc * Math.sin(Math.PI * progress)) / (distanceBetween(from, to) || 1);
  return { x: from.x + dx * progress - dy * bow, y: from.y + dy * progress + dx * bow };
}

export interface TravelParts {
  panel: HTMLElement;
  comb: Honeycomb;
  view: PlazaView;
  /** Lets go of the fingers on the surface. */
  releasePointers(): void;
  /** The dice's throw ends with its flight. */
  onFlightCancelled(): void;
}

/** All that moves the honeycomb by itself. Frames are asked for only while something does. */
export function createTravel({
  panel,
  comb,
  view,
  releasePointers,
  onFlightCancelled,
}: TravelParts) {
  let frame: number | undefined;
  let lastTime = 0;
  let zooming: Tween | undefined;
  let flight: Tween | undefined;
  let restTimer: ReturnType<typeof setTimeout> | undefined;

  function play(tween: Tween | undefined, now: number): Tween | undefined {
    if (!tween) return undefined;
    const elapsed = reducedMotion() ? 1 : Math.min(1, (now - tween.start) / tween.duration);
    tween.draw(easeInOut(elapsed));
    return elapsed < 1 ? tween : undefined;
  }

  function step() {
    frame = undefined;
    const now = performance.now();
    zooming = play(zooming, now);
    flight = play(flight, now);
    comb.motion = advanceMotion(comb.layout, comb.motion, now - lastTime);
    lastTime = now;
    mark(panel, { flying: flight !== undefined });
    view.render();
    const { phase } = comb.motion;
    if (zooming || flight || phase === "inertia" || phase === "spring")
      frame = requestAnimationFrame(step);
  }

  function run() {
    if (frame !== undefined) return;
    lastTime = performance.now();
    if (!reducedMotion()) return void (frame = requestAnimationFrame(step));
    comb.restOn(comb.motion.targetIndex ?? undefined);
    step();
  }

  /** Leaves the honeycomb where it is. */
  function stop() {
    if (frame !== undefined) cancelAnimationFrame(frame);
    clearTimeout(restTimer);
    frame = zooming = flight = undefined;
    mark(panel, { flying: false });
  }

  /** The visitor takes over. */
  function interrupt() {
    stop();
    onFlightCancelled();
  }

  function snapTo(index = comb.motion.nearestIndex) {
    comb.motion = snapToCell(comb.layout, comb.motion, index);
    run();
  }

  /** Ends every motion and gesture. */
  function halt() {
    interrupt();
    releasePointers();
  }

  return {
    run,
    stop,
    interrupt,
    snapTo,
    halt,
    /** As `halt`, but a zoom reaches its end. */
    land() {
      zooming?.draw(1);
      halt();
    },
    /** Snaps once the wheel has rested. */
    snapSoon() {
      clearTimeout(restTimer);
      restTimer = setTimeout(snapTo, WHEEL_REST_MS);
    },
    zoomTo(scale: number) {
      stop();
      const from = comb.scale;
      const draw = (progress: number) => comb.zoom(from + (scale - from) * progress);
      zooming = { start: performance.now(), duration: ZOOM_MS, draw };
      run();
    },
    flyTo(index: number): boolean {
      if (!comb.layout.cells[index]) return false;
      stop();
      releasePointers();
      const from = comb.motion.offset;
      const to = offsetForCell(comb.layout, index);
      const arc = Math.random() < 0.5 ? FLIGHT_ARC_PX : -FLIGHT_ARC_PX;
      comb.restOn();
      comb.motion = moveTo(comb.layout, comb.motion, from);
      const draw = (progress: number) => {
        if (progress === 1) comb.restOn(index);
        else comb.motion = moveTo(comb.layout, comb.motion, bowed(from, to, arc, progress));
      };
      flight = { start: performance.now(), duration: FLIGHT_MS, draw };
      mark(panel, { flying: true });
      view.select(true);
      run();
      return true;
    },
  };
}

export type Travel = ReturnType<typeof createTravel>;
