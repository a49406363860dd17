import { MathUtils, Object3D, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { displayError } from "../../../../localization/display-errors.ts";
import { createGeometryQueries, type GeometryQueries } from "../../../geometry/geometry-queries.ts";
import { VIEW_OCCLUDED } from "../../../presence/companion-target.ts";
import type { ReadyContext } from "../ambient-context.ts";
import type { FocusTarget } from "../companion/focus-records.ts";
import type { AmbientShot } from "./ambient-shot.ts";
import { eyeOver, heading, raised, type SearchFloor } from "./room-views.ts";

export interface ActorShotRequest {
  context: ReadyContext;
  subject: Vector3;
  floor: Vector3;
  search: SearchFloor;
  interaction?: FocusTarget;
  performance: boolean;
}

/** A request with what was learnt about its actor. `ceiling` is the highest that an eye may be. */
type Plan = ActorShotRequest & {
  height: number;
  ceiling: number;
  position(): Vector3;
  look: Vector3;
};

const rooms = new WeakMap<Object3D, GeometryQueries>();

const turned = (way: Vector3, angle: number) =>
  way.clone().applyAxisAngle(Object3D.DEFAULT_UP, angle);
const lensFor = (halfSize: number, distance: number) =>
  MathUtils.radToDeg(2 * Math.atan(halfSize / Math.max(0.1, distance)));

/** The level direction in which somebody faces; none for whoever lies on their back. */
export const facing = (actor: Object3D) =>
  heading(new Vector3(), actor.getWorldDirection(new Vector3()));

/** All that can be hit in a room, hidden walls as well. */
export function geometryOf(root: Object3D): GeometryQueries {
  const room =
    rooms.get(root) ??
    createGeometryQueries([{ kind: "architecture", nodes: [root], standable: false }]);
  rooms.set(root, room);
  return room;
}

/** Whether body and head of somebody standing at `target` are seen. */
export function companionSight(
  root: Object3D,
  eye: Vector3,
  target: Vector3,
  height: number,
): boolean {
  const room = geometryOf(root);
  return room.batch(() =>
    [0.5, 0.9].every((share) => room.rayDistance(eye, raised(target, share * height)) === null),
  );
}

async function stageEye({ context, subject, search, height, ceiling, position, look }: Plan) {
  const actor = context.resident?.actor;
  if (!actor) return undefined;
  for (const angle of [0, 0.6, -0.6]) {
    const wanted = position().addScaledVector(turned(facing(actor), angle), 1.6 * height);
    const point = await search(wanted, [{ point: subject, radius: 0.85 * height }]);
    const eye = point?.clone().setY(Math.min(ceiling, look.y + 0.08));
    if (
      eye &&
      eye.distanceTo(look) > 0.8 * height &&
      companionSight(context.geometryRoot, eye, position(), height)
    )
      return eye;
  }
  return undefined;
}

async function petEye({ context, subject, floor, search, height, ceiling, position, look }: Plan) {
  const way = heading(subject, floor, new Vector3(0, 0, 1));
  const avoided = [{ point: subject, radius: 1.15 }];
  for (const angle of [0, Math.PI / 2, -Math.PI / 2, Math.PI]) {
    const wanted = subject.clone().addScaledVector(turned(way, angle), 1.8);
    const point = angle === 0 ? floor : await search(wanted, [...avoided]);
    if (!point) continue;
    avoided.push({ point, radius: 0.45 });
    for (const rise of [0.9, 1.35]) {
      const eye = point
        .clone()
        .setY(Math.min(ceiling, point.y + 1.55, Math.max(point.y + rise, look.y + 0.25)));
      if (companionSight(context.geometryRoot, eye, position(), height)) return eye;
    }
  }
  throw Object.assign(displayError("家具挡住了聚焦视线"), { code: VIEW_OCCLUDED });
}

function fitLens({ context, interaction, performance, height }: Plan, distance: number): number {
  const acrossWidth = (0.62 * height) / Math.max(0.3, context.camera.aspect || 1);
  if (performance) return clamp(lensFor(Math.max(0.72 * height, acrossWidth), distance), 38, 104);
  return interaction ? clamp(lensFor(0.43 * height, distance), 22, 44) : 48;
}

/** A portrait of the resident or a pet, or for a performance the whole body. */
export async function planActorShot(request: ActorShotRequest): Promise<AmbientShot> {
  const { context, subject, floor, interaction, performance } = request;
  const { resident, bounds, geometryRoot } = context;
  if (!resident?.actor && !interaction) throw displayError("人物还未就绪");
  const pet = Boolean(interaction?.pet);
  const head = pet ? undefined : resident?.actorBones?.Head;
  const height = interaction?.height ?? resident?.actorHeight ?? 1.7;
  const position = () =>
    (interaction
      ? interaction.position()?.clone()
      : resident?.actor?.getWorldPosition(new Vector3())) ?? subject.clone();

  function sight(): Vector3 {
    if (performance) return raised(position(), 0.52 * height);
    const face =
      head?.getWorldPosition(new Vector3()) ?? raised(position(), (pet ? 0.65 : 0.9) * height);
    return raised(face, interaction ? -0.15 * height : -0.28);
  }

  function petInView(): boolean {
    const now = interaction?.position();
    return Boolean(now && companionSight(geometryRoot, eye, now, height));
  }

  const plan = { ...request, height, position, ceiling: bounds.max.y - 0.15, look: sight() };
  const level = Math.min(plan.ceiling, Math.max(floor.y + (pet ? 0.35 : 0.65), plan.look.y + 0.08));
  let eye = eyeOver(bounds, floor).setY(level);
  if (performance) eye = (await stageEye(plan)) ?? eye;
  if (pet) eye = await petEye(plan);
  const look = sight();
  return {
    key: "companion",
    kind: pet ? "宠物" : "人物",
    subject: "resident",
    steady: interaction !== undefined,
    eye,
    look,
    resolveLook: sight,
    fov: fitLens(plan, eye.distanceTo(look)),
    clearView: pet ? petInView : undefined,
  };
}
