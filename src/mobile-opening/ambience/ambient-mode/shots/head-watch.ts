/** Keeps the tour from pictures that cut off the head of somebody near the lens. Metres, world space. */
import { Object3D, type PerspectiveCamera, Ray, Vector3 } from "three";
import type { ReadyContext } from "../ambient-context.ts";
import { geometryOf } from "./actor-shot.ts";
import { type AmbientShot, DEFAULT_FOV, SWAY, sightPoint } from "./ambient-shot.ts";
import { raised } from "./room-views.ts";
import { lensAt } from "./vantage.ts";

/** Eyes above the joint of the head, and the joint above the feet, as shares of the body's height. */
const EYES = 0.08;
const JOINT = 0.85;
/** The body's half width. Its middle line ends as far below the head. */
const GIRTH = 0.22;
/** Where a picture is looked at, and the share of these points from which on a body is noticed. */
const GRID = [-0.9, -0.7, -0.5, -0.3, -0.1, 0.1, 0.3, 0.5, 0.7, 0.9];
const NOTICED = 0.04;

/** Seconds between two cuts, between two looks, and from the choice of the next view to its cut. */
const CALM = 2.5;
const RETRY = 0.25;
const AHEAD = 0.7;

/** The share of the picture that the resident's body fills while the head is outside; else 0. */
function headless({ resident, geometryRoot }: ReadyContext, lens: PerspectiveCamera): number {
  const { actor, actorBones, actorHeight: height = 1.7 } = resident ?? {};
  if (!actor) return 0;
  const feet = actor.getWorldPosition(new Vector3());
  const head = actorBones?.Head?.getWorldPosition(new Vector3()) ?? raised(feet, JOINT * height);
  const { x, y, z } = raised(head, EYES * height).project(lens);
  if (Math.abs(x) <= 1 && Math.abs(y) <= 1 && z <= 1) return 0;
  const room = geometryOf(geometryRoot);
  const neck = head
    .clone()
    .sub(feet)
    .setLength(head.distanceTo(feet) - GIRTH)
    .add(feet);
  const ray = new Ray(lens.position);
  const body = new Vector3();
  const showsBody = (x: number, y: number) => {
    ray.direction.set(x, y, 0.5).unproject(lens).sub(ray.origin).normalize();
    const isHit = ray.distanceSqToSegment(feet, neck, body) < GIRTH ** 2;
    return isHit && room.rayDistance(ray.origin, body) === null;
  };
  const shown = room.batch(() => GRID.flatMap((x) => GRID.filter((y) => showsBody(x, y))));
  const share = shown.length / GRID.length ** 2;
  return share < NOTICED ? 0 : share;
}

export function watchHeads(context: ReadyContext, shots: readonly AmbientShot[]) {
  const { camera } = context;
  let [cut, tried] = [0, 0];

  function shareOf(shot: AmbientShot, elapsed: number): number {
    // The eye on the resident is chosen at the cut to them.
    shot.face?.begin(elapsed, true);
    const { eye, fov = DEFAULT_FOV } = shot;
    const lens = lensAt({ eye, look: sightPoint(shot) }, fov, camera.aspect);
    const atFirst = headless(context, lens);
    lens.rotateOnWorldAxis(Object3D.DEFAULT_UP, SWAY).updateMatrixWorld();
    return Math.max(atFirst, headless(context, lens));
  }

  return {
    /** The picture has changed. */
    begin(elapsed: number) {
      cut = tried = elapsed;
    },
    /**
     * In every frame between cuts, with the seconds to the next: how many views the tour goes on now,
     * "rest" when it had better stay, or nothing. `wantsAway` is the wish to leave for another reason.
     */
    watch(elapsed: number, index: number, left: number, wantsAway = false): number | "rest" {
      if (shots.length < 2 || elapsed - cut < CALM || elapsed - tried < RETRY) return 0;
      tried = elapsed;
      camera.updateMatrixWorld();
      const now = headless(context, camera);
      const ends = left < AHEAD;
      if (now === 0 && !ends && !wantsAway) return 0;
      let [best, least] = [0, Infinity];
      for (let on = 1; on < shots.length && least > 0; on++) {
        const share = shareOf(shots[(index + on) % shots.length], elapsed);
        if (share < least) [best, least] = [on, share];
      }
      if (least > 0 && least >= now / 2) return ends ? "rest" : 0;
      return ends && best === 1 ? 0 : best;
    },
  };
}
