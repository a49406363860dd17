/** The loose chair of a loaded room. Its new place lives in its meshes alone, and goes with `dispose`. */
import { Matrix4, type Mesh, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type { Yield } from "../../../lib/yielding.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { newToken, type Token } from "../../body/pose/verdict.ts";
import { isFinitePoint, STANDING_LIFT, yawRotation } from "../../body/standing.ts";
import { createGeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import {
  type AdaptiveRoom,
  type PresenceRoomOptions,
  preparePresenceRoom,
  surfaceAt,
} from "../../room-model/presence-room.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";
import type { RoomContext } from "../../room-model/room-context.ts";
import { measureSeatFrame } from "../../room-model/seat-frame.ts";
import type { ContactAnchor } from "../contact-pose/anchors.ts";
import { prepareEnvironmentAction } from "../planning/prepare-environment-action.ts";
import type { ChairAdapter } from "./chair-port.ts";
import type { ChairResources } from "./chair-resources.ts";
import {
  bodyPasses,
  createChairSpace,
  groundAt,
  measureChairHull,
  straighten,
  worldVertices,
} from "./chair-space.ts";

/** How the room is read, and its work paced. */
export type ChairRoomOptions = Omit<PresenceRoomOptions, "yieldControl"> & { yieldControl?: Yield };

export interface ChairAdapterOptions extends ChairRoomOptions {
  context: RoomContext;
  resources: ChairResources;
  character: Character;
}

export interface PreparedChair extends ChairAdapter {
  /** Make `preparePresenceRoom` build the room with the chair where it stands. */
  readonly viewOptions: ChairRoomOptions;
  readonly sweepReason: string | null;
}

/** Metres from a top corner of the backrest to a wrist: hands hold it between their palms. */
const WRIST = { beside: 0.015, above: 0.035, behind: 0.025 };
/** From the backrest to the feet of whoever holds it. */
const STAND_BEHIND = 0.4;
/** How far down from its top the backrest is held. */
const RAIL = 0.06;
/** Metres from the seat's side to the wrist of a sitter. */
const SEATED_WRIST = { beside: 0.04, above: 0.08 };
/** A step of a proved route may graze things as deeply as the floor graph lets it. */
const ROUTE_GRAZE = 0.04;

const widest = (points: Vector3[]) => points.reduce((a, b) => (b.x > a.x ? b : a));

/** Points are offsets from `home`. Null for a chair whose seat or back can't be told. */
function measureChair(chair: FurnitureItem) {
  const home = chair.bounds.getCenter(new Vector3()).setY(chair.bounds.min.y);
  const surface = surfaceAt(chair, home.x, home.z);
  const frame = surface === null ? undefined : measureSeatFrame(chair, surface)?.current();
  if (surface === null || !frame) return null;
  const turn = yawRotation(frame.yaw);
  const back = turn.clone().invert();
  const own = chair.nodes
    .flatMap(worldVertices)
    .map((point) => point.sub(home).applyQuaternion(back));
  const top = own.reduce((highest, point) => (point.y > highest.y ? point : highest));
  const half = widest(own).x;
  const corner = widest(own.filter(({ y }) => y > top.y - RAIL));
  const pair = (x: number, y: number, z: number) =>
    [x, -x].map((side) => new Vector3(side, y, z).applyQuaternion(turn));
  return {
    home,
    forward: frame.forward,
    hull: measureChairHull(chair.nodes, home),
    stand: new Vector3(0, 0, top.z - STAND_BEHIND).applyQuaternion(turn),
    backGrips: pair(corner.x + WRIST.beside, corner.y + WRIST.above, corner.z - WRIST.behind),
    seatGrips: pair(half + SEATED_WRIST.beside, surface - home.y + SEATED_WRIST.above, 0),
  };
}

/** Returns a function that puts the meshes so far, in the world, from where they are now. */
function createMover(meshes: readonly Mesh[]): (shift: Vector3) => void {
  const starts = meshes.map((mesh) => ({
    world: mesh.getWorldPosition(new Vector3()),
    local: mesh.position.clone(),
    toParent: (mesh.parent?.matrixWorld.clone() ?? new Matrix4()).invert(),
  }));
  return (shift) =>
    meshes.forEach((mesh, at) => {
      const { world, local, toParent } = starts[at];
      if (shift.lengthSq()) mesh.position.addVectors(world, shift).applyMatrix4(toParent);
      else mesh.position.copy(local);
      // A static room's nodes don't do this by themselves.
      mesh.updateMatrix();
      mesh.updateMatrixWorld(true);
    });
}

function viewOptionsOf({ chair, copies, geometryRoot }: ChairResources) {
  const { instanceId } = copies[0].userData;
  const moved = { sourceInstance: chair.key, instanceId, category: CATEGORY.chair, nodes: copies };
  return { geometryRoot, movedInstances: [moved] };
}

/** A planned seat, carried along by its chair. What was measured at the old place stays behind. */
function carried(planned: ContactAnchor, shift: Vector3): ContactAnchor {
  const position = planned.position!.clone().add(shift);
  const bounds = planned.bounds.clone().translate(shift);
  const anchor = { ...planned, position, bounds, seatSurface: null, deskSurface: null };
  if (surfaceAt(anchor, position.x, position.z) === null) throw new Error("seat-support-missing");
  return anchor;
}

/** Null for a chair that can't be measured. `current` tells whether room and light are still the same. */
export async function prepareChair16Adapter({
  context,
  resources,
  character,
  ...given
}: ChairAdapterOptions): Promise<PreparedChair | null> {
  const shape = measureChair(resources.chair);
  if (!shape) return null;
  const { home, forward, hull, stand, backGrips, seatGrips } = shape;
  const viewOptions = { ...given, ...viewOptionsOf(resources) };
  const buildRoom = () => preparePresenceRoom(context, character.root.position, viewOptions);
  let room: AdaptiveRoom = await buildRoom();

  const { floorY } = room;
  const geometry = createGeometryQueries([
    { id: "background", kind: "architecture", nodes: resources.background, standable: true },
  ]);
  const revision = geometry.getRevision();
  const background = { geometry, floorY };
  const floor = () => ({ geometry: room.actionGeometry, floorY });
  const space = createChairSpace(hull, background);
  const move = createMover([...resources.copies, ...resources.chair.nodes]);
  const position = home.clone();
  let owner: Token | null = null;
  let planned: { anchor: ContactAnchor; at: Vector3 } | null = null;
  let available = true;

  const isCurrent = () =>
    available && given.current?.() !== false && geometry.getRevision() === revision;
  const owns = (token: Token) => owner === token;
  const place = (to: Vector3) => move(position.copy(to).clone().sub(home));
  const groundBehind = (at: Vector3) => groundAt(background, stand.clone().add(at)) ?? floorY;

  /** The floor has changed with the chair, so the room is built anew. */
  async function planSeat(at: Vector3): Promise<ContactAnchor | null> {
    const stays = () => isCurrent() && position.equals(at);
    const built = stays() && (await buildRoom());
    if (!built || !stays()) return null;
    room = built;
    const seat = room.anchors.seats.find(({ key }) => key === resources.chair.key);
    const { signal, yieldControl } = given;
    const pacing = { signal: signal ?? undefined, yieldControl, current: stays };
    const request = { id: "relax", anchor: seat };
    const plan = await prepareEnvironmentAction(character, room, request, undefined, pacing);
    planned = plan?.status === "ready" ? { anchor: plan.anchor, at } : null;
    return planned?.anchor ?? null;
  }

  return {
    proof: resources.proof,
    key: resources.chair.key,
    independent: true,
    viewOptions,
    acquire() {
      if (owner || !available) return null;
      owner = newToken();
      return owner;
    },
    release(token) {
      if (owns(token)) owner = null;
    },
    owns,
    position: () => position.clone(),
    forward: () => forward.clone(),
    nearDesk: () => home.clone(),
    canPlace: space.canPlace,
    canMoveTogether: (chairFrom, chairTo, from, to) =>
      space.sweep(chairFrom, chairTo) && bodyPasses(background, from, to),
    gripStanding: (at) =>
      stand
        .clone()
        .add(at)
        .setY(floorY + STANDING_LIFT),
    grips: (at, seated) => (seated ? seatGrips : backGrips).map((grip) => grip.clone().add(at)),
    walkRoute(from, to) {
      const route = room.graph.route(from, to);
      return route && straighten(floor(), [from, ...route, to]);
    },
    walkClear: (from, to) => bodyPasses(floor(), from, to, ROUTE_GRAZE),
    anchorAt(at, { plan }) {
      if (plan) return planSeat(at.clone());
      return planned && carried(planned.anchor, at.clone().sub(planned.at));
    },
    setPosition(to, token) {
      if (!owns(token) || !isCurrent() || !isFinitePoint(to)) return false;
      place(to);
      return true;
    },
    get floorY() {
      return groundBehind(position);
    },
    get poseGeometry() {
      return room.actionGeometry;
    },
    get available() {
      return available;
    },
    get sweepReason() {
      return space.reason;
    },
    isCurrent,
    beforeDraw() {
      if (available) place(position);
    },
    checkpoint: () => ({ p: position.clone() }),
    restoreCheckpoint({ p }) {
      if (available) place(p);
    },
    get room() {
      return room;
    },
    dispose() {
      if (available) place(home);
      available = false;
      owner = planned = null;
    },
  };
}
