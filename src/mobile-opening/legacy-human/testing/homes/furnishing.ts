/** Puts furniture where people have it: at the walls, free in the room at any angle, around tables. */
import { Box3, Matrix4, Vector3 } from "three";
import { between, pick, type Random } from "../../../../../sample-world/random.ts";
import { BED_FORMS } from "./beds.ts";
import type { Building } from "./building.ts";
import { type Footprint, footprintOf, overlap, spread } from "./footprint.ts";
import { LIGHT_FORMS, STANDING_FORMS } from "./household.ts";
import type { Piece, PieceForm } from "./piece.ts";
import { type Area, floorAt, type Plan, sizeOf } from "./plan.ts";
import { PLANT_FORMS } from "./plants.ts";
import { SEAT_FORMS } from "./seats.ts";

/**
 * A companion gets a `PlacedPiece` of its own with the same matrix as its owner, so its parts have
 * to be modelled in the owner's frame.
 */
export interface PlacedPiece extends Piece {
  /** From the piece's own frame to the home's. */
  place: Matrix4;
}

/**
 * The state that one home's furnishing shares. `furnish` adds to the three lists as it goes, so
 * what comes first narrows the room for what comes later.
 */
interface Furnishing {
  random: Random;
  plan: Plan;
  building: Building;
  placed: PlacedPiece[];
  /** What stands on the floor, and what must stay free. */
  solid: Footprint[];
  /**
   * Begins with the spaces before the doors and grows by one strip for each usable piece that is
   * placed.
   */
  reserved: Footprint[];
}

/**
 * When these run out the piece is left out without a word, so a small or crowded home may lack a
 * bed or a seat.
 */
const TRIES = 60;
/** A way past a piece, and before a door; metres. */
const WAY = 0.65;

/**
 * Measured in the piece's own frame, companions included, so a table and its chairs find their
 * place as one block. `true` measures the vertices themselves, which keeps the box tight around
 * turned parts.
 */
const boxOf = ({ parts, companions = [] }: Piece): Box3 =>
  companions.reduce(
    (all, companion) => all.union(boxOf(companion)),
    parts.reduce((all, mesh) => all.expandByObject(mesh, true), new Box3()),
  );

const standing = (x: number, y: number, z: number, yaw: number) =>
  new Matrix4().makeRotationY(yaw).setPosition(x, y, z);

/** With its back near a wall of the area, and seldom quite parallel to it. */
function atWall(random: Random, { x, z, y }: Area, box: Box3): Matrix4 {
  const side = pick(random, [0, 1, 2, 3]);
  // Distance from the wall to the piece's origin, not to its back. With a back at -0.3 and a
  // clearance of 0.01 the origin stands 0.31 m off.
  const gap = pick(random, [0.01, between(random, 0.01, 0.12)]) - box.min.z;
  const along = side % 2 ? between(random, ...z) : between(random, ...x);
  // Two times in three parallel to the wall, else off by up to 0.06 radians, about 3 degrees. A
  // corner that this pushes into the wall is turned down by `fits`.
  const lean = pick(random, [0, 0, between(random, -0.06, 0.06)]);
  // In steps of a quarter turn: near z, near x, far z, far x. The yaw below uses the same index,
  // which turns the piece's +z front into the room; the two orders have to match.
  const places = [
    [along, z[0] + gap],
    [x[0] + gap, along],
    [along, z[1] - gap],
    [x[1] - gap, along],
  ];
  const [atX, atZ] = places[side];
  return standing(atX, y, atZ, (side * Math.PI) / 2 + lean);
}

/**
 * Only the origin is sure to be inside the area; pieces that stick out are left to `fits`.
 */
const anywhere = (random: Random, { x, z, y }: Area) =>
  standing(between(random, ...x), y, between(random, ...z), between(random, -Math.PI, Math.PI));

/** The strips from which a piece can be used: one of them must stay free. */
function approaches({ truth }: Piece, { min, max }: Box3): Box3[] {
  const front = new Box3(new Vector3(min.x, 0, max.z), new Vector3(max.x, 1, max.z + WAY));
  const right = new Box3(new Vector3(max.x, 0, min.z), new Vector3(max.x + WAY, 1, max.z));
  const left = new Box3(new Vector3(min.x - WAY, 0, min.z), new Vector3(min.x, 1, max.z));
  // Things without a `truth` are not for use, so they need no way to them.
  if (!truth) return [];
  return truth.kind === "seat" ? [front] : [right, left, front];
}

function fits({ plan, building, solid, reserved }: Furnishing, piece: Box3, place: Matrix4) {
  const footprint = footprintOf(piece, place);
  // Dense enough to meet a wall between two rooms.
  const size = piece.getSize(new Vector3());
  // Keeps the points closer together than a wall is thick, or a piece could straddle one
  // unnoticed. A piece of 2 m with walls of 0.1 m gets 21 steps of about 9.5 cm.
  const points = spread(footprint, Math.ceil(Math.max(size.x, size.z) / plan.wall) + 1);
  const floor = floorAt(plan.areas, points[0].x, points[0].z);
  const top = piece.max.y + 0.02;
  // Every point has to share the first corner's floor height, which rules out steps as well as
  // walls. If no point has a floor they agree too, hence the check for undefined below.
  const isOnFloor = points.every(
    ({ x, z }) => floorAt(plan.areas, x, z) === floor && building.headroom(x, z) > top,
  );
  const inTheWay = [...solid, ...reserved];
  return floor !== undefined && isOnFloor && !inTheWay.some((other) => overlap(other, footprint));
}

/**
 * Milder than `fits`: the strip may cross a step and may overlap other reserved strips, since two
 * pieces can share one way.
 */
const isFree = ({ plan, solid }: Furnishing, strip: Footprint) =>
  spread(strip, 3).every(({ x, z }) => floorAt(plan.areas, x, z) !== undefined) &&
  !solid.some((other) => overlap(other, strip));

const withCompanions = (piece: Piece): Piece[] => [
  piece,
  ...(piece.companions ?? []).flatMap(withCompanions),
];

function add({ placed }: Furnishing, piece: Piece, place: Matrix4): void {
  placed.push(...withCompanions(piece).map((each) => ({ ...each, place })));
}

/** Where it finds a place, with a way to it. */
function furnish(furnishing: Furnishing, form: PieceForm): void {
  const { random, plan } = furnishing;
  const piece = form(random);
  const box = boxOf(piece);
  const rooms = plan.areas.filter((area) => Math.min(...sizeOf(area)) > 1.5);
  // Chosen once per piece and kept for all its tries.
  const mode = random() < 0.7 ? atWall : anywhere;
  for (let at = 0; at < TRIES; at += 1) {
    const place = mode(random, pick(random, rooms), box);
    if (!fits(furnishing, box, place)) continue;
    // Drawn in by 2 cm, so that a neighbour that merely touches the strip's edge does not block
    // it.
    const strips = approaches(piece, box).map((strip) => footprintOf(strip, place, -0.02));
    const strip = strips.find((each) => isFree(furnishing, each));
    if (strips.length && !strip) continue;
    if (strip) furnishing.reserved.push(strip);
    // Added after the strip was tested: grown by 3 cm, the piece's own outline would reach 1 cm
    // into its strip and block it.
    furnishing.solid.push(footprintOf(box, place, 0.03));
    add(furnishing, piece, place);
    return;
  }
}

const footprintOfArea = ({ x, z }: Pick<Area, "x" | "z">): Footprint =>
  footprintOf(new Box3(new Vector3(x[0], 0, z[0]), new Vector3(x[1], 1, z[1])), new Matrix4());

/** Nobody puts a wardrobe before a door. */
const doorSpaces = ({ areas }: Plan): Footprint[] =>
  areas
    .filter(({ isDoorway }) => isDoorway)
    .map(({ x, z }) => footprintOfArea({ x: [x[0] - WAY, x[1] + WAY], z }));

/** Rugs and shelves, which nobody walks round. */
function decorate(furnishing: Furnishing, form: PieceForm): void {
  const { random, plan, building } = furnishing;
  const piece = form(random);
  const box = boxOf(piece);
  const isHanging = box.min.y > 1;
  for (let at = 0; at < TRIES; at += 1) {
    const room = pick(random, plan.areas);
    const place = isHanging ? atWall(random, room, box) : anywhere(random, room);
    // A shelf may hang over a reserved way but not over furniture or before a door. A rug may lie
    // under furniture and across ways, and just has to miss the window ledge.
    const inTheWay = isHanging
      ? { reserved: doorSpaces(plan) }
      : { reserved: [], solid: building.taken.map(footprintOfArea) };
    if (!fits({ ...furnishing, ...inTheWay }, box, place)) continue;
    // Nothing is added to `solid` or `reserved`, so rugs and shelves keep no other piece away.
    add(furnishing, piece, place);
    return;
  }
}

export function furnishHome(random: Random, plan: Plan, building: Building): PlacedPiece[] {
  const solid = building.taken.map(footprintOfArea);
  const furnishing: Furnishing = {
    ...{ random, plan, building, solid },
    placed: [],
    reserved: doorSpaces(plan),
  };
  // Bed, seat and plant go first, while the rooms are still empty and a place is easiest to find.
  furnish(furnishing, pick(random, BED_FORMS));
  furnish(furnishing, pick(random, SEAT_FORMS));
  furnish(furnishing, pick(random, PLANT_FORMS));
  const area = plan.areas.reduce((sum, each) => sum + sizeOf(each)[0] * sizeOf(each)[1], 0);
  // About one more piece for 6 square metres, rounded up: 20 give 3.33 and so four rounds. From 48
  // on it stays at eight.
  for (let left = Math.min(8, area / 6); left > 0; left -= 1) {
    const forms = pick(random, [STANDING_FORMS, STANDING_FORMS, SEAT_FORMS, PLANT_FORMS]);
    furnish(furnishing, pick(random, forms));
  }
  for (const form of LIGHT_FORMS) if (random() < 0.5) decorate(furnishing, form);
  return furnishing.placed;
}
