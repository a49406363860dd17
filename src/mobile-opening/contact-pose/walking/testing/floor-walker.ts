import { Quaternion, Vector3 } from "three";
import type { PersonKey } from "../../../../../sample-world/people/roster.ts";
import { openSamplePerson } from "../../../../../sample-world/testing/sample-person.ts";
import { Character } from "../../../../lib/game/character/character.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { UP } from "../../../body/standing.ts";
import type { AdaptiveRoom } from "../../../room-model/presence-room.ts";
import type { FloorAnchor } from "../../anchors.ts";
import type { MotionFrame } from "../../motion-frame.ts";
import { createPresenceMotion } from "../../presence-motion.ts";
import { bySide } from "../../seat/legs.ts";
import { samplePresenceStandingTurnQuaternion } from "../../standing/turn-recipe.ts";
import type { WalkTerrainDiagnostic } from "../presence-walk-terrain.ts";

export const DT = 1 / 30;

export const facing = (yaw: number) => new Quaternion().setFromAxisAngle(UP, yaw);

export type FloorWalker = Awaited<ReturnType<typeof openFloorWalker>>;

/** A sample person with a planning composer, moved frame by frame as the routine director would. */
export async function openFloorWalker(room: AdaptiveRoom, person?: PersonKey) {
  const { gltf, animations } = await openSamplePerson(person);
  const clips = { animationClips: animations.animations, animationRig: animations.scene };
  const character = new Character(gltf, true, clips);
  const motion = createPresenceMotion(character, {}, null, true);
  const { root, bones } = character;
  const { floorY, actionGeometry, graph, furniture, geometryRoot } = room;
  const floor: FloorAnchor = {
    floorY,
    poseGeometry: actionGeometry,
    navigationGraph: graph,
    furniture,
    geometryRoot,
  };
  let time = 0;

  function animate(frame: Partial<MotionFrame> = {}): void {
    time += DT;
    motion.animate({ dt: DT, time, floorAnchor: floor, ...frame });
    updateWorld(root);
  }

  function standAt(point: Vector3, yaw = 0): void {
    root.position.copy(point);
    root.quaternion.copy(facing(yaw));
    animate();
  }

  /** Ends with the first refused frame. */
  function* walk(
    route: readonly Vector3[],
    walkTargetSpeed = 1.04,
  ): Generator<WalkTerrainDiagnostic> {
    const walkPath = [...route];
    const walkDirection = new Vector3();
    let [speed, allowed] = [0, Infinity];
    while (walkPath.length) {
      const left = walkPath.reduce(
        (sum, to, at) => sum + to.distanceTo(walkPath[at - 1] ?? root.position),
        0,
      );
      speed = Math.min(walkTargetSpeed, Math.sqrt(5.6 * left), speed + 3.4 * DT);
      const budget = Math.min(allowed, Math.max(0.015, speed) * DT);
      for (let rest = budget; walkPath.length && rest > 0; ) {
        const way = walkPath[0].clone().sub(root.position);
        if (way.length() > 0.001) walkDirection.copy(way).setY(0).normalize();
        root.position.add(way.clone().clampLength(0, rest));
        rest -= way.length();
        if (rest >= 0) walkPath.shift();
      }
      root.quaternion.rotateTowards(facing(Math.atan2(walkDirection.x, walkDirection.z)), 6 * DT);
      const floorAnchor = { ...floor, walkPath: [...walkPath], walkDirection, walkTargetSpeed };
      animate({ id: "walk", walking: true, speed: budget / DT, floorAnchor });
      const diagnostic = motion.walkTerrainDiagnostic as WalkTerrainDiagnostic;
      yield diagnostic;
      if (diagnostic.status !== "contact") return;
      allowed = diagnostic.rootMotion.maxAdvanceDistance;
    }
  }

  /** Twelve frames a step. Ends with the first refused frame. */
  function* turn(yaw: number, show = animate) {
    const from = root.quaternion.clone();
    const { recipe, reason } = motion.beginStandingTurn(floor, facing(yaw));
    if (!recipe) throw new Error(reason ?? undefined);
    for (let frame = 0; frame <= 12 * recipe.steps; frame += 1) {
      const progress = frame / (12 * recipe.steps);
      root.quaternion.copy(samplePresenceStandingTurnQuaternion(recipe, from, progress));
      show({ id: "walk", dt: 0, standingTurn: { progress } });
      const diagnostic = motion.standingTurnDiagnostic!;
      yield diagnostic;
      if (diagnostic.status !== "contact") return;
    }
  }

  const ankles = () => bySide((side) => bones[`${side}Foot`]!.getWorldPosition(new Vector3()));

  return { character, motion, root, floor, animate, standAt, walk, turn, ankles };
}
