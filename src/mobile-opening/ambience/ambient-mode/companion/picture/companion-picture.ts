import { clamp } from "../../../../../lib/numbers.ts";
import type { CompanionFrame } from "../../../../presence/companion-target.ts";
import { type AmbientShot, DEFAULT_FOV } from "../../shots/ambient-shot.ts";
import type { Stay } from "../../stay.ts";
import type { planCompanionShot } from "./companion-shot.ts";
import { createDanceFraming } from "./dance-framing.ts";

/** Seconds of the motion's clock between two looks at whether the shot still fits. */
const RECHECK = 0.5;
const WIDEST_DANCE_FOV = 72;
/** Radians. On a longer way round somebody the camera would roll, and fly through furniture. */
const WIDEST_SWING = 0.5;

interface Dance {
  /** What was shown before. */
  portrait: AmbientShot;
  /** The framed lens, in degrees, from which the music widens. */
  fov: number;
  follow?: ReturnType<typeof createDanceFraming>;
}

/** A shot that can't be planned anew leaves the one before. */
function attempt(prefix: string, work: () => void): boolean {
  try {
    work();
    return true;
  } catch (error) {
    console.warn(prefix, (error as Error).message);
    return false;
  }
}

/**
 * What the close look shows, from its first portrait to its end. While somebody is looked at, nobody
 * else changes the stay's one shot.
 */
export function createCompanionPicture(stay: Stay, plan: typeof planCompanionShot) {
  const { context } = stay;
  const { interaction, performance } = stay.request;
  let dance: Dance | undefined;
  let checkedAt = 0;

  function blendTo(shot: AmbientShot) {
    stay.shots[0] = shot;
    stay.director?.motion.blendTo(shot);
  }

  function show(shot: AmbientShot) {
    const [from, to] = [context.camera.position, shot.eye].map((eye) => eye.clone().sub(shot.look));
    if (from.angleTo(to) < WIDEST_SWING) return blendTo(shot);
    stay.shots[0] = shot;
    stay.director?.motion.cut();
  }

  const replan = () => show(stay.shots[0].replan?.() ?? stay.shots[0]);

  function startDance(): Dance {
    const [portrait] = stay.shots;
    const started: Dance = { portrait, fov: portrait.fov ?? DEFAULT_FOV };
    // The music widens whichever shot is shown.
    stay.shots[0] = { ...portrait };
    attempt("Dance reframe:", () => {
      started.follow = createDanceFraming(context, interaction, plan);
    });
    return started;
  }

  function frameDance(elapsed: number, { radius = 3.5, angle = 0 }) {
    const own = (dance ??= startDance());
    attempt("Dance reframe:", () => {
      const shot = own.follow?.(elapsed);
      if (!shot) return;
      own.fov = shot.fov;
      blendTo(shot);
    });
    const widened = own.fov + (radius - 3.5) * 4 + angle * 2;
    stay.shots[0].fov = clamp(widened, own.fov, Math.max(WIDEST_DANCE_FOV, own.fov));
  }

  function endDance({ portrait }: Dance) {
    dance = undefined;
    attempt("Dance exit reframe:", () => blendTo(portrait.replan?.() ?? portrait));
  }

  function recheck(elapsed: number) {
    checkedAt = elapsed;
    const [shot] = stay.shots;
    attempt("Companion reframe:", () => shot.refreshFrame?.(elapsed) && show(shot));
    attempt("Companion follow:", () => shot.clearView?.() === false && replan());
  }

  return {
    /** Plans the portrait of somebody who stands, sits or lies like this. */
    begin(frame: CompanionFrame) {
      stay.shots = [plan(context, interaction, frame)];
    },
    /** Fits the portrait at once if its subject has moved. */
    settle() {
      stay.shots[0].refreshFrame?.(0);
    },
    frame(elapsed: number) {
      const stage = (performance || interaction?.person) && context.resident?.danceStage?.();
      if (stage) return frameDance(elapsed, stage);
      if (dance) endDance(dance);
      // A resumed motion sets its clock back.
      if (!performance && Math.abs(elapsed - checkedAt) >= RECHECK) recheck(elapsed);
    },
    /** After something was asked of its subject. People are fitted once they have come to rest. */
    refresh(): boolean {
      return !dance && attempt("Companion reframe:", () => interaction?.person || replan());
    },
  };
}

export type CompanionPicture = ReturnType<typeof createCompanionPicture>;
