/**
 * The rooms' clock. All rooms share China Standard Time (UTC+8), so that visitors everywhere see the
 * same light.
 */
import { blendAt, clampLight, LIGHTS, type Light, type PerLight } from "../../lib/lights.ts";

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

/** By minutes of the day: the light turns at dawn and at dusk and rests in between. */
const LIGHT_OF_DAY: readonly (readonly [number, Light])[] = [
  [0, "night"],
  [300, "night"],
  [390, "evening"],
  [480, "day"],
  [990, "day"],
  [1110, "evening"],
  [1230, "night"],
  [DAY_MINUTES, "night"],
];

/** Minutes of the day for a light that the visitor chose. */
const TIME_OF_LIGHT: PerLight<number> = [720, 1110, 1320];

function positionAt(minutes: number): number {
  const next = LIGHT_OF_DAY.findIndex(([at]) => at > minutes);
  const [[start, before], [end, after]] = [LIGHT_OF_DAY[next - 1]!, LIGHT_OF_DAY[next]!];
  const [from, to] = [LIGHTS.indexOf(before), LIGHTS.indexOf(after)];
  return from + ((to - from) * (minutes - start)) / (end - start);
}

function clockText(minutes: number): string {
  const two = (value: number) => String(value).padStart(2, "0");
  return `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;
}

/** The time of day that a light position stands for. */
export function sceneTime(position: number): SceneTime {
  const clamped = clampLight(position);
  const { from, to, mix } = blendAt(TIME_OF_LIGHT, clamped);
  const minutes = Math.round(from + (to - from) * mix);
  return { position: clamped, minutes, time: clockText(minutes) };
}

/** The present time in the rooms. */
export function currentSceneTime(now = Date.now()): SceneTime {
  const minutes = Math.floor(now / MINUTE_MS + 480) % DAY_MINUTES;
  return { position: positionAt(minutes), minutes, time: clockText(minutes) };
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
