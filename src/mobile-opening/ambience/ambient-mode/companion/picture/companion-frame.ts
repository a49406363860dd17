import { Box3, type Mesh, type Object3D, Quaternion, Vector3 } from "three";
import type {
  CompanionContext,
  CompanionFrame,
  CompanionTarget,
} from "../../../../presence/companion-target.ts";
import { isFinitePoint } from "../../../../room-model/floor-graph-port.ts";

export interface HumanPose {
  position: Vector3;
  head?: Vector3;
  forward: Vector3;
  up: Vector3;
}

/** Of each mesh. Enough for a box that is grown by centimetres afterwards. */
const SAMPLED_VERTICES = 2000;

const topCentre = (box: Box3) => box.getCenter(new Vector3()).setY(box.max.y);

/** x outermost, then y, then z, each from min to max. */
export const frameCorners = ({ min, max }: Box3): Vector3[] =>
  [min.x, max.x].flatMap((x) =>
    [min.y, max.y].flatMap((y) => [min.z, max.z].map((z) => new Vector3(x, y, z))),
  );

type BodyFrame = Pick<CompanionFrame, "position"> & Required<Pick<CompanionFrame, "basis">>;

export function toBody(point: Vector3, { position, basis }: BodyFrame): Vector3 {
  const offset = point.clone().sub(position);
  return offset.set(offset.dot(basis.right), offset.dot(basis.up), offset.dot(basis.forward));
}

export const fromBody = ({ x, y, z }: Vector3, { position, basis }: BodyFrame): Vector3 =>
  position
    .clone()
    .addScaledVector(basis.right, x)
    .addScaledVector(basis.up, y)
    .addScaledVector(basis.forward, z);

const actorOf = ({ resident }: CompanionContext, target?: CompanionTarget) =>
  target?.cameraActor ?? resident?.actor;

export function livePosition(context: CompanionContext, target?: CompanionTarget) {
  const position = target?.position
    ? target.position()
    : context.resident?.actor?.getWorldPosition(new Vector3());
  return isFinitePoint(position) ? position : undefined;
}

/** Cheap: it reads no vertex. */
export function humanPose(context: CompanionContext, target?: CompanionTarget): HumanPose | null {
  const actor = actorOf(context, target);
  if (!actor?.parent || !livePosition(context, target)) return null;
  const turn = actor.getWorldQuaternion(new Quaternion());
  const bones = target?.cameraBones ?? context.resident?.actorBones;
  return {
    position: actor.getWorldPosition(new Vector3()),
    head: bones?.Head?.getWorldPosition(new Vector3()),
    forward: new Vector3(0, 0, 1).applyQuaternion(turn),
    up: new Vector3(0, 1, 0).applyQuaternion(turn),
  };
}

function visitPosedVertices(actor: Object3D, visit: (point: Vector3) => void) {
  const point = new Vector3();
  actor.updateMatrixWorld(true);
  actor.traverseVisible((node) => {
    const mesh = node as Mesh;
    const count = mesh.isMesh ? mesh.geometry.getAttribute("position").count : 0;
    const stride = Math.ceil(count / SAMPLED_VERTICES);
    for (let index = 0; index < count; index += stride)
      visit(mesh.getVertexPosition(index, point).applyMatrix4(mesh.matrixWorld));
  });
}

function humanFrame(context: CompanionContext, target?: CompanionTarget): CompanionFrame | null {
  const [pose, actor] = [humanPose(context, target), actorOf(context, target)];
  if (!pose || !actor) return null;
  const { up, forward } = pose;
  const body = { ...pose, basis: { right: up.clone().cross(forward), up, forward } };
  const [bounds, bodyBounds] = [new Box3(), new Box3()];
  visitPosedVertices(actor, (point) => {
    bounds.expandByPoint(point);
    bodyBounds.expandByPoint(toBody(point, body));
  });
  if (bounds.isEmpty()) return null;
  const height = actor === context.resident?.actor ? context.resident.actorHeight : undefined;
  return { ...body, head: pose.head ?? topCentre(bounds), bounds, bodyBounds, height };
}

/** The target as it is posed now; null when it is gone. */
export function companionFrame(
  context: CompanionContext,
  target?: CompanionTarget,
): CompanionFrame | null {
  if (!target?.pet) return humanFrame(context, target);
  const frame = target.focusFrame?.();
  if (!frame) return null;
  return { ...frame, head: isFinitePoint(frame.head) ? frame.head : topCentre(frame.bounds) };
}
