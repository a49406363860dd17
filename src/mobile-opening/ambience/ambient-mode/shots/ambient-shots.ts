import { type Box3, Vector3 } from "three";
import { throwIfAborted } from "../../../../lib/abort.ts";
import type { FindFloor, ReadyContext } from "../ambient-context.ts";
import type { FocusTarget } from "../companion/focus-records.ts";
import { geometryOf, planActorShot } from "./actor-shot.ts";
import { type AmbientShot, DEFAULT_FOV } from "./ambient-shot.ts";
import { eyeOver, floorSearch, heading, roomFraming } from "./room-views.ts";
import { bestView } from "./vantage.ts";

const FIRST_FOV = 62;
const MAX_TARGETS = 3;

/** The largest piece of each row is worth a look. */
const FURNITURE_VIEWS = [
  { categories: /桌|茶几/, kind: "桌边", fov: 55 },
  { categories: /窗|植物|灯/, kind: "窗边与光", fov: DEFAULT_FOV },
  { categories: /沙发|椅|柜|床/, kind: "房间一角", fov: DEFAULT_FOV },
];

type Target = Pick<AmbientShot, "key" | "kind" | "category" | "look"> & { fov: number };
/** Where the camera may stand. */
type Standpoints = readonly Vector3[];

/** No view is taken from nearer than this; metres. */
const NEAREST = 0.65;

const diagonal = ({ min, max }: Box3) => min.distanceTo(max);

function firstShot(context: ReadyContext, subject: Vector3, eyes: Standpoints): AmbientShot {
  const { bounds, resident } = context;
  const actor = resident?.actor;
  const point = new Vector3();
  const eye = eyes[0].clone();
  const sight = () => {
    if (!actor) return point.copy(subject).setY(subject.y + 1.1);
    const asleep = resident.room?.bed && resident.activity?.() === "sleep";
    return actor.getWorldPosition(point).setY(point.y + (asleep ? 0.4 : 1.12));
  };
  return {
    key: "resident",
    kind: actor ? "人物" : "空间",
    subject: actor ? "resident" : "space",
    eye,
    look: sight().clone(),
    fov: FIRST_FOV,
    resolveLook: () => roomFraming(bounds, eye, sight(), FIRST_FOV, point),
    compose() {
      const look = sight().clone();
      eye.copy(bestView(context, eyes, { look, fov: FIRST_FOV, isPortrait: true }).eye);
    },
  };
}

function furnitureShot(context: ReadyContext, target: Target, eyes: Standpoints): AmbientShot {
  const shot = { ...target, eye: new Vector3(), look: new Vector3() };
  function compose() {
    const { eye, look } = bestView(context, eyes, target);
    shot.eye.copy(eye);
    shot.look.copy(look);
  }
  compose();
  return Object.assign(shot, { compose });
}

function furnitureTargets({ resident }: ReadyContext, floorY: number, eyeY: number): Target[] {
  const bySize = [...(resident?.room?.furniture ?? [])].sort(
    (a, b) => diagonal(b.bounds) - diagonal(a.bounds),
  );
  const targets: Target[] = [];
  for (const { categories, kind, fov } of FURNITURE_VIEWS) {
    const item = bySize.find(
      ({ key, category }) =>
        categories.test(category ?? "") && !targets.some((taken) => taken.key === key),
    );
    if (!item) continue;
    const height = Math.min(eyeY - 0.1, Math.max(floorY + 0.5, item.bounds.max.y - 0.06));
    const look = item.bounds.getCenter(new Vector3()).setY(height);
    targets.push({ key: item.key, kind, category: item.category, look, fov });
  }
  return targets;
}

function addCorners(targets: Target[], { min, max }: Box3, height: number) {
  for (const look of [
    new Vector3(min.x + 0.5, height, min.z + 0.5),
    new Vector3(max.x - 0.5, height, min.z + 0.5),
    new Vector3(min.x + 0.5, height, max.z - 0.5),
  ])
    if (
      targets.length < MAX_TARGETS &&
      targets.every((other) => other.look.distanceTo(look) >= 0.8)
    )
      targets.push({ key: `corner-${targets.length}`, kind: "空间", look, fov: DEFAULT_FOV });
}

/**
 * In slices. The views would else index all that stands near them in one go, which takes a phone half a
 * second; so they do with a piece that moves meanwhile.
 */
async function indexRoom({ geometryRoot }: ReadyContext, signal?: AbortSignal): Promise<void> {
  await geometryOf(geometryRoot)
    .prepare({ signal })
    .catch(() => {});
  throwIfAborted(signal);
}

/**
 * The compositions of one stay: for the tour the resident, or the open room, and up to three more
 * views; for a focus the one shot of its actor. Every eye stands over clear floor.
 */
export async function planAmbientShots(
  context: ReadyContext,
  subject: Vector3,
  floor: Vector3,
  findFloor: FindFloor,
  signal?: AbortSignal,
  {
    focus,
    interaction,
    performance = false,
  }: { focus?: "resident"; interaction?: FocusTarget; performance?: boolean } = {},
): Promise<AmbientShot[]> {
  const { bounds } = context;
  const search = floorSearch(context, findFloor, signal);
  if (focus)
    return [await planActorShot({ context, subject, floor, search, interaction, performance })];

  const first = eyeOver(bounds, floor);
  const centre = bounds.getCenter(new Vector3());
  const across = heading(floor, centre);
  const findEye = async (way: Vector3, avoided: readonly Vector3[]) => {
    const point = await search(
      centre.clone().addScaledVector(way, 1.65),
      avoided.map((point) => ({ point, radius: 0.85 })),
    );
    if (point) eyes.push(point.setY(first.y));
  };
  const eyes = [first];
  const aside = new Vector3(across.z, 0, -across.x);
  await findEye(across, [subject, floor]);
  await findEye(aside, eyes);
  await findEye(aside.clone().negate(), eyes);
  await indexRoom(context, signal);
  const targets = furnitureTargets(context, floor.y, first.y);
  addCorners(targets, bounds, first.y - 0.3);
  const views = targets
    .filter(({ look }) => eyes.some((eye) => eye.distanceTo(look) >= NEAREST))
    .map((target) => furnitureShot(context, target, eyes));

  return [firstShot(context, subject, eyes), ...views];
}
