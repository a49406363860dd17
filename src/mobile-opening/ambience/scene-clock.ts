/**
 * The rooms' clock. All rooms share China Standard Time (UTC+8), so that visitors everywhere see the
 * same light. Light positions are 0 day, 1 evening, 2 night.
 */
import { clampLight } from "../../lib/lights.ts";

const DAY_MINUTES = 1440;
const MINUTE_MS = 60_000;

export interface SceneTime {
  position: number;
  /** Minutes of the day. */
  minutes: number;
  /** The minutes as "18:30". */
  time: string;
}

export interface SceneClockState extends SceneTime {
  /** "live" follows the real time, "preview" stands where the visitor put it. */
  mode: "live" | "preview";
}

/** [minutes of the day, light position]: the light turns at dawn and at dusk and rests in between. */
const LIGHT_OF_DAY = [
  [0, 2],
  [300, 2],
  [390, 1],
  [480, 0],
  [990, 0],
  [1110, 1],
  [1230, 2],
  [DAY_MINUTES, 2],
] as const;

/** [light position, minutes of the day] for a position that the visitor chose. */
const TIME_OF_LIGHT = [
  [0, 720],
  [1, 1110],
  [2, 1320],
] as const;

/** The value of a curve of straight pieces; `x` must lie within it. */
function along(curve: readonly (readonly [number, number])[], x: number): number {
  const end = Math.max(
    1,
    curve.findIndex(([at]) => at >= x),
  );
  const [x0, y0] = curve[end - 1]!;
  const [x1, y1] = curve[end]!;
  return y0 + ((y1 - y0) * (x - x0)) / (x1 - x0);
}

function clockText(minutes: number): string {
  const two = (value: number) => String(value).padStart(2, "0");
  return `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;
}

/** The time of day that a light position stands for. */
export function sceneTime(position: number): SceneTime {
  const clamped = clampLight(position);
  const minutes = Math.round(along(TIME_OF_LIGHT, clamped));
  return { position: clamped, minutes, time: clockText(minutes) };
}

/** The present time in the rooms. */
export function currentSceneTime(now = Date.now()): SceneTime {
  const minutes = Math.floor(now / MINUTE_MS + 480) % DAY_MINUTES;
  return { position: along(LIGHT_OF_DAY, minutes), minutes, time: clockText(minutes) };
}

export function createSceneClock(options: {
  isVisible(): boolean;
  onChange(state: SceneClockState): void;
}) {
  let chosen: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let disposed = false;

  const state = (): SceneClockState =>
    chosen === undefined
      ? { mode: "live", ...currentSceneTime() }
      : { mode: "preview", ...sceneTime(chosen) };

  function pause() {
    clearTimeout(timer);
    timer = undefined;
  }

  /** Tells the time now and, while it is live, at every full minute. */
  function wake() {
    pause();
    if (disposed || !options.isVisible()) return;
    if (chosen === undefined) timer = setTimeout(wake, MINUTE_MS - (Date.now() % MINUTE_MS));
    options.onChange(state());
  }

  return {
    state,
    preview(position: number) {
      chosen = clampLight(position);
      wake();
    },
    pause,
    wake,
    /** Back to the real time. */
    resume() {
      chosen = undefined;
      wake();
    },
    dispose() {
      disposed = true;
      pause();
    },
  };
}

/** Writes the time on the board and returns its minutes. Without `live` the board follows `position`. */
export function renderSceneTime(
  board: Element,
  position: number,
  live?: Pick<SceneTime, "minutes" | "time">,
): number {
  const { minutes, time } = live ?? sceneTime(position);
  const clock = board.querySelector("time");
  if (clock && clock.textContent !== time) {
    clock.textContent = time;
    clock.dateTime = time;
  }
  return minutes;
}
