/** Whoever lies down or gets up is shown with their bed: a portrait that went along would end behind its headboard. */
import { type Box3, MathUtils, Vector3 } from "three";
import { CATEGORY } from "../../../../body/furniture-categories.ts";
import { UP } from "../../../../body/standing.ts";
import type { FurnitureItem } from "../../../../room-model/resident-room.ts";
import type { ReadyContext } from "../../ambient-context.ts";
import type { AmbientShot } from "../../shots/ambient-shot.ts";
import { frameCorners } from "./companion-frame.ts";
import { fitCompanionView } from "./portrait-fit.ts";
import { centreOf } from "./shot-search.ts";
import { createSightLines } from "./sight-lines.ts";

/** Degrees around the bed, from its foot. */
const ANGLES = [0, 45, -45, 90, -90, 135, -135, 180];
const ELEVATIONS = [0.7, 1.4];
/** Metres from the mattress to a sleeper's face, and from the floor to a mattress that nobody measured. */
const LYING = 0.3;
const MATTRESS = 0.5;
/** Metres from a bed: of a sleeper's hips, where one stands beside it, and how far one is still in its picture. */
const UPON = 0.15;
const BESIDE = 0.35;
const NEARBY = 0.8;

/** The phases in which somebody goes to furniture or leaves it, as either engine names them. */
const ON_THE_WAY = /^(departure|exit|approach|settl|enter)/;

/** The bed that the resident is on the way to, or gets up from; `before` is the last answer. */
export function bedOnTheWay(
  { resident }: ReadyContext,
  before: FurnitureItem | undefined,
): FurnitureItem | undefined {
  const { id, phase = "", targetKey } = resident?.sessionState?.() ?? {};
  if (!resident?.room || !ON_THE_WAY.test(phase)) return undefined;
  const { furniture } = resident.room;
  if (id === "sleep") return furniture.find(({ key }) => key === targetKey);
  const hips = resident.actorBones?.Hips?.getWorldPosition(new Vector3());
  if (!hips) return undefined;
  if (before && before.bounds.distanceToPoint(hips) < NEARBY) return before;
  if (!phase.startsWith("exit")) return undefined;
  return furniture.find(
    ({ category, bounds }) => category === CATEGORY.bed && bounds.distanceToPoint(hips) < UPON,
  );
}

/**
 * Stands still. The bed is seen from its foot, or else from where least is hidden of it and of the person;
 * nothing where that is half of them, as under a ceiling.
 */
export function bedView(
  context: ReadyContext,
  { key, bounds }: FurnitureItem,
  person: Box3,
): AmbientShot | undefined {
  const { camera, resident } = context;
  const sight = createSightLines(context);
  const anchor = resident?.room?.anchors.beds.find((bed) => bed.key === key);
  const size = bounds.getSize(new Vector3());
  const lying = centreOf(bounds).setY((anchor?.surface ?? bounds.min.y + MATTRESS) + LYING);
  const points = [-0.3, 0, 0.3].flatMap((x) =>
    [-0.3, 0, 0.3].map((z) => new Vector3(x * size.x, 0, z * size.z).add(lying)),
  );
  points.push(centreOf(person), centreOf(person).setY(person.max.y));

  const around = bounds.clone().expandByVector(new Vector3(BESIDE, 0, BESIDE));
  const whole = around.clone().union(person);
  const position = centreOf(whole);
  const foot = anchor?.quaternion
    ? new Vector3(0, -1, 0).applyQuaternion(anchor.quaternion)
    : camera.position.clone().sub(position);
  foot.setY(0).normalize();

  function viewFrom(angle: number, elevation: number) {
    const forward = foot.clone().applyAxisAngle(UP, MathUtils.degToRad(angle));
    forward.addScaledVector(UP, elevation).normalize();
    const up = UP.clone().addScaledVector(forward, -forward.y).normalize();
    const corners = [around, person].flatMap(frameCorners);
    const frame = { bounds: whole, head: position, position, forward, up, corners };
    return fitCompanionView(frame, camera.aspect, { pet: true });
  }

  let best: AmbientShot | undefined;
  let fewest = points.length / 2;
  for (const elevation of ELEVATIONS) {
    for (const angle of ANGLES) {
      const view = fewest > 0 && viewFrom(angle, elevation);
      if (!view || !sight.safeEye(view.eye)) continue;
      const hidden = points.filter((point) => !sight.seen(view.eye, point)).length;
      if (hidden >= fewest) continue;
      fewest = hidden;
      best = { ...view, key: "companion", kind: "人物", subject: "resident", steady: true };
    }
  }
  return best;
}
