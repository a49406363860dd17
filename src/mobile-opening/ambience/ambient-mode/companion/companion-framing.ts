import { Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import type { planCompanionShot } from "../../../presence/companion/companion-shot.ts";
import { createDanceFraming } from "../../../presence/companion/dance-framing.ts";
import { type AmbientShot, DEFAULT_FOV } from "../shots/ambient-shot.ts";
import type { Stay } from "../stay.ts";
import type { FocusTarget } from "./focus-records.ts";

/** Seconds of the motion's clock between two looks at whether the shot still fits. */
const RECHECK = 0.5;
const WIDEST_DANCE_FOV = 72;

/** The planned view, carried along by its actor's way through the room and by nothing else. */
export function interactionPortrait(view: AmbientShot, interaction: FocusTarget): AmbientShot {
  const { key, kind, subject, framing, up, fov } = view;
  const [eye, look] = [view.eye.clone(), view.look.clone()];
  const last = interaction.position()?.clone();
  const way = new Vector3();
  function resolveLook() {
    const now = interaction.position();
    if (!now || !last) return look;
    eye.add(way.subVectors(now, last));
    last.copy(now);
    return look.add(way);
  }
  return { key, kind, subject, framing, up, fov, steady: true, eye, look, resolveLook };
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

/** Keeps the focus's one shot on its subject: through a dance, a change of pose or a blocked view. */
export function createCompanionFraming(stay: Stay, plan: typeof planCompanionShot) {
  const { shots, context } = stay;
  const { interaction, performance } = stay.request;
  const [portrait] = shots;
  const portraitFov = portrait.fov;
  let dance: { fov: number; follow?: ReturnType<typeof createDanceFraming> } | undefined;
  let checkedAt = 0;

  const replan = () => {
    shots[0] = shots[0].replan?.() ?? shots[0];
  };

  function blendTo(shot: AmbientShot) {
    shots[0] = shot;
    stay.director?.motion.blendTo(shot);
  }

  function frameDance(elapsed: number, { radius = 3.5, angle = 0 }) {
    const starts = !dance;
    const own = (dance ??= { fov: shots[0].fov ?? DEFAULT_FOV });
    attempt("Dance reframe:", () => {
      if (starts) own.follow = createDanceFraming(context, interaction, plan);
      const shot = own.follow?.(elapsed);
      if (!shot) return;
      own.fov = shot.fov ?? DEFAULT_FOV;
      blendTo(shot);
    });
    const widened = own.fov + (radius - 3.5) * 4 + angle * 2;
    shots[0].fov = clamp(widened, own.fov, Math.max(WIDEST_DANCE_FOV, own.fov));
  }

  function endDance() {
    dance = undefined;
    // The dance widens whichever shot is first, and that may have been the portrait.
    portrait.fov = portraitFov;
    attempt("Dance exit reframe:", () => blendTo(portrait.replan?.() ?? portrait));
  }

  function recheck(elapsed: number) {
    checkedAt = elapsed;
    if (!interaction?.pet) attempt("Companion reframe:", () => shots[0].refreshFrame?.(elapsed));
    attempt("Companion follow:", () => shots[0].clearView?.() === false && replan());
  }

  return {
    frame(elapsed: number) {
      const stage = (performance || interaction?.person) && context.resident?.danceStage?.();
      if (stage) return frameDance(elapsed, stage);
      if (dance) endDance();
      // A resumed motion sets its clock back.
      if (!performance && Math.abs(elapsed - checkedAt) >= RECHECK) recheck(elapsed);
    },
    refresh(elapsed: number): boolean {
      if (dance) return false;
      return attempt("Companion reframe:", () =>
        shots[0].replan ? replan() : shots[0].refreshFrame?.(elapsed, true),
      );
    },
  };
}

export type CompanionFraming = ReturnType<typeof createCompanionFraming>;
