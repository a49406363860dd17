import { requestDeviceHaptic } from "./device-haptics.ts";
import { feedbackWanted } from "./feedback-preference.ts";

const PULSE_MS = { select: 10, control: 10, dice: 18, transition: 12 };
const MIN_GAP_MS = 75;

export type HapticCue = keyof typeof PULSE_MS;
/** An input event, of which only real ones count. */
export type Gesture = Pick<Event, "isTrusted"> | null | undefined;

export interface PlazaHapticsOptions {
  root?: Window;
  visible?(): boolean;
  now?(): number;
  request?(duration: number): Promise<unknown> | void;
}

/** The plaza's tactile cues. `tap` and `transition` answer whether a pulse was asked for. */
export function createPlazaHaptics({
  root = window,
  visible = () => false,
  now = () => performance.now(),
  request = (duration) => requestDeviceHaptic(root, duration),
}: PlazaHapticsOptions = {}) {
  let armed = false;
  let pending = false;
  let lastPulse = -Infinity;

  const allowed = () => visible() && !root.document?.hidden && feedbackWanted(root, "haptics");
  const settle = () => {
    pending = false;
  };

  function pulse(cue: HapticCue): boolean {
    if (!Object.hasOwn(PULSE_MS, cue) || !allowed() || pending) return false;
    if (now() - lastPulse < MIN_GAP_MS) return false;
    lastPulse = now();
    try {
      const answer = request(PULSE_MS[cue]);
      if (answer?.then) {
        pending = true;
        answer.then(settle, settle);
      }
    } catch {
      // Nobody can tell whether a motor ran anyway.
    }
    return true;
  }

  return {
    gesture(event: Gesture) {
      if (event?.isTrusted && allowed()) armed = true;
    },
    tap: (event: Gesture, cue: HapticCue = "select") => Boolean(event?.isTrusted) && pulse(cue),
    /** A fold that no gesture has led to never vibrates. */
    transition: () => armed && pulse("transition"),
    /** Turning the planet gives no pulse. */
    motion: () => false,
    pause() {
      armed = false;
    },
  };
}
